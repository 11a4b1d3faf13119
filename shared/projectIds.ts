/** Every call that takes a project's id checks it with this before the id reaches a path. */
export const PROJECT_ID = /^[\w-]{1,64}$/
export const isProjectId = (value: unknown): value is string =>
  typeof value === 'string' && PROJECT_ID.test(value)

/** The tutorial's project lives only on this computer: it has no task reports and raises no notices. */
export const HOWTO = 'howto_pic'

/** An export task's target names its project, and for an effect being made the style after a "#". */
export const projectOfTarget = (target: string) => target.split('#', 1)[0] || null
export const isHowtoTask = (task: { target: string }) => projectOfTarget(task.target) === HOWTO

/** The number of a project's style, which is its part in the project's task report. */
export function partOf(style: string): number | null {
  const number = /^S0*([1-9]\d{0,2})$/.exec(style)?.[1]
  return number ? Number(number) : null
}
