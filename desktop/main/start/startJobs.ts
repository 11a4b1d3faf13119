import { homedir, hostname } from 'node:os'
import { systemVersion } from '../../../shared/node/platform'
import { clearLeftParts } from '../base/leftParts'
import { createExportQueue } from '../jobs/exportQueue'
import { createRecords } from '../jobs/records'
import { createTaskReports } from '../jobs/taskReports'
import type { Services } from './services'

/** The reports of long work, the count of exports, and the queue that exports wait in. */
export function startJobs({ shell, userDataDir, account, client, onMember }: Services) {
  void clearLeftParts(userDataDir)
  const common = { userDataDir, call: client.callServer, member: account.member, app: shell.app.version }
  const reports = createTaskReports({
    ...common,
    homeDir: homedir(),
    os: systemVersion(),
    device: hostname(),
  })
  const records = createRecords(common)
  const queue = createExportQueue({
    userDataDir,
    reports,
    recordExport: records.recordExport,
    push: shell.bridge.push,
    notify: shell.notify,
    windows: shell.windows,
  })

  // What waited for a signed-in member is sent now.
  onMember(() => {
    reports.sendTasks()
    void records.sendRecords()
  })
  shell.lifeCycle.onQuit(queue.quitExports)
  shell.lifeCycle.onQuit(reports.saveNow)
  return { reports, records, queue }
}
export type Jobs = ReturnType<typeof startJobs>
