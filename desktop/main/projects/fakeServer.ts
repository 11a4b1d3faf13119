// The project calls of a server, in memory, for the tests of this folder.

import type { JsonRecord } from '../../../shared/narrow'
import type { SendRequest } from '../base/serverCall'

export type FakeProject = JsonRecord & { id: string; name: string; folder: string; updatedAt: number }

export function createFakeServer() {
  const projects = new Map<string, FakeProject>()
  const contents = new Map<string, { result: unknown; choices: unknown }>()
  const calls: string[] = []
  // A counter in place of the time: `add` and `touch` each move it on by one, so a later change
  // has a greater `updatedAt` even within one millisecond.
  let clock = 1000
  let made = 0
  /** Answers in place of the server for as long as it is set. */
  let instead: (method: string, path: string) => number | Promise<void> | undefined = () => undefined

  function add(fields: Partial<FakeProject> = {}): FakeProject {
    const id = fields.id ?? `s_${++made}`
    const plain = { hub: 'get', name: id, folder: '', status: 'new', hasResult: false }
    // `fields` win over the defaults, even where they hold an explicit undefined, but never over
    // `id` and the new `updatedAt`.
    const project = { ...plain, ...fields, id, updatedAt: ++clock } as FakeProject
    projects.set(id, project)
    return project
  }
  // Changes the object in the map itself, so a project that a test got from `add` shows the change
  // too.
  const touch = (project: FakeProject, fields: JsonRecord = {}) =>
    Object.assign(project, fields, { updatedAt: ++clock })

  const call: SendRequest = async (method, path, body) => {
    // Noted before `instead` is asked, so that held up and refused calls are listed as well.
    calls.push(`${method} ${path}`)
    // A number ends the call before it changes a project. After a promise the call goes on as
    // usual, with the projects as they are by then.
    const status = await instead(method, path)
    if (typeof status === 'number') return { status, json: {} }
    // '/api/projects/s_1/result' gives the id 's_1' and the rest 'result'.
    const [, , , id = '', rest] = path.split('/')
    const sent = (body ?? {}) as JsonRecord
    if (path === '/api/projects') {
      if (method === 'GET')
        return { status: 200, json: { projects: structuredClone([...projects.values()]) } }
      const { id, hub, name, folder } = sent as FakeProject
      // A project that is registered twice stays one: the second POST answers the known one
      // unchanged.
      const known = projects.get(id)
      return { status: 200, json: { project: { ...(known ?? add({ id, hub, name, folder })) } } }
    }
    const project = projects.get(id)
    if (!project) return { status: 404, json: {} }
    if (method === 'DELETE') projects.delete(id)
    if (method === 'PATCH') touch(project, sent)
    if (method === 'PUT' && rest === 'result') putResult(id, sent.result, sent.choices)
    const content = contents.get(id) ?? { result: null, choices: null }
    return { status: 200, json: structuredClone({ project, ...content }) }
  }

  function putResult(id: string, result: unknown, choices: unknown = null) {
    // Copied, so that what the caller changes later does not reach the server.
    contents.set(id, structuredClone({ result, choices }))
    touch(projects.get(id)!, { status: 'done', hasResult: true })
  }

  return {
    call,
    calls,
    projects,
    add,
    touch,
    putResult,
    resultOf: (id: string) => contents.get(id)?.result,
    /** A number is the status of the answer; a promise only delays it. */
    answerInstead(answer: typeof instead = () => undefined) {
      instead = answer
    },
  }
}
