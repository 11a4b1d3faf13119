// The member's runs on the server, as far as the list of tasks shows them.
export type TaskRun = { kind: string; state: string; projectId: string | null; title: string }
const noRuns: readonly TaskRun[] = []
export const loadTaskRuns = async () => {}
export const useTaskRuns = () => noRuns
