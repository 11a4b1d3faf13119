// What the server says of work that it did or does.

export type TaskRun = {
  id: string
  kind: 'segments' | 'get' | 'add' | 'make'
  state: 'running' | 'done' | 'stopped' | 'failed'
  title: string
  projectId: string | null
  projectName: string
  credits: number
  createdAt: number
  endedAt: number | null
  taskId: string | null
  part: number | null
}

export type WorkCalls = {
  'GET /api/tasks': { answer: { tasks: TaskRun[] } }
}
