// Work on a project is told as a meal in the making. A course stands for each step of the core or the server.
import type { ProjectLocal } from '../state/projects'
import type { Strings } from '../words/tables'

export type Course = keyof Strings['kitchen']['courses']

/** The steps of making an effect, by the names that its task reports. */
export const MAKE_STEPS = ['look', 'write', 'refine', 'check', 'serve'] as const satisfies Course[]

export const FIND: Course[] = ['open', 'slice', 'carry', 'taste']
export const MAKE: Course[] = ['frames', 'speech', 'table', ...MAKE_STEPS]
export const FIND_PICTURE: Course[] = ['picOpen', 'carry', 'picTaste', 'picCut', 'picEdge', 'serve']

const LISTENING = ['audio', 'model', 'transcribe']
const isListening = (step: string | undefined) => step !== undefined && LISTENING.includes(step)

export function findCourse({ step, scan }: Pick<ProjectLocal, 'step' | 'scan'>): Course {
  if (step === 'upload') return 'carry'
  if (step === 'looking') return 'taste'
  return scan && scan.count > 0 ? 'slice' : 'open'
}

export function findPictureCourse({ step }: Pick<ProjectLocal, 'step'>): Course {
  switch (step) {
    case undefined:
    case 'scan':
      return 'picOpen'
    case 'upload':
      return 'carry'
    case 'looking':
      return 'picTaste'
    case 'complete':
      return 'picEdge'
    case 'cut':
      return 'picCut'
    default:
      return 'serve'
  }
}

export function extractCourse(step: string | undefined): Course {
  if (step === 'frames') return 'frames'
  return isListening(step) ? 'speech' : 'table'
}

export const makeCourse = (step: string | null | undefined): Course =>
  MAKE_STEPS.find(course => course === step) ?? 'look'

export function addCourse(step: string | undefined): Course {
  if (isListening(step)) return 'speech'
  return step === 'upload' ? 'pour' : 'finish'
}
