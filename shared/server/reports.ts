// What applications report: the steps of long tasks, and finished exports. Either may come twice.

export type ReportCalls = {
  'POST /api/tasks/:id/events': {
    body: { task: { id: string }; state: string; stuck: object | null; events: { seq: number }[] }
  }
  'POST /api/records': { body: { records: { id: string }[] } }
}
