/** Every call that takes a project's id checks it with this before the id reaches a path. */
export const PROJECT_ID = /^[\w-]{1,64}$/
export const isProjectId = (value: unknown): value is string =>
  typeof value === 'string' && PROJECT_ID.test(value)

/** The tutorial's project lives only on this computer: it has no task reports and raises no notices. */
export const HOWTO = 'howto_pic'

/** An export task's target names its project, and for an effect being made the style after a "#". */
export const projectOfTarget = (target: string) => target.split('#', 1)[0] || null
export const isHowtoTask = (task: { target: string }) => projectOfTarget(task.target) === HOWTO
