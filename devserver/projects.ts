// The member's projects: rows, results, choices, and the stills that the finder sends.

import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { asList, asString, isNumber, isRecord, type JsonRecord } from '../shared/narrow'
import type { Content, Project as Row } from '../shared/server/projects'
import { findSegments, type Still } from './eyes/findSegments'
import { type KnownPicture, knownPicture, wholeIn } from './eyes/knownPictures'
import { completed, takeApart, type WordLine } from './eyes/takeApart'
import { openRecords, type Records, type Rising, readJson, writeJson } from './files'
import { badRequest, notFound, Refusal } from './refusal'
import { type Call, type CallOf, fileAnswer, type Routes } from './routes'
import { careOf, languageOf, taskIdOf, type Works } from './work'

/**
 * The row as it is stored. The three fields added here stay on the server: `shown` takes them off
 * before a project is answered.
 */
export type Project = Row & { member: string; fileSize: number | null; createdAt: number }

export type Projects = ReturnType<typeof createProjects>

/**
 * Credits held before the work begins. For `segments` and `elements` they are also the most that
 * the work costs, as both cap their cost with them.
 */
export const projectPrices = { segments: 10, elements: 10, add: 5 }
const maxStills = 600

export function createProjects({
  dataDir,
  rising,
  works,
}: {
  dataDir: string
  rising: Rising
  works: Works
}) {
  // Rows and files live apart: the row is a record under projects, while stills, results and
  // findings lie in a folder of project-files named by the id.
  const projects: Records<Project> = openRecords(join(dataDir, 'projects'))
  const dirOf = (id: string) => join(dataDir, 'project-files', id)

  // No run of this process can have begun yet, so a row that still says "running" was left by an
  // earlier one and would otherwise stay so for good.
  for (const project of projects.all()) {
    if (project.status === 'running') endRun(project, 'lost')
  }

  /** Every change of a project raises `updatedAt`: the application compares it to see what is new. */
  function change(project: Project, changes: Partial<Project>): Project {
    // If the row is at 100 and `rising` gives 90, the change gets 101, so the time grows even
    // then.
    const updatedAt = Math.max(rising(), project.updatedAt + 1)
    // The object passed in is itself altered, so a caller that holds `project` sees the new values
    // without reading the row again.
    return projects.put(Object.assign(project, changes, { updatedAt }))
  }

  function endRun(project: Project, endReason: 'stopped' | 'error' | 'lost', error: string | null = null) {
    // A run that ends badly does not take away an earlier result: the project goes back to "done"
    // if it has one.
    const status = project.hasResult ? 'done' : 'failed'
    return change(project, {
      status,
      endReason,
      error,
      errorCode: endReason === 'error' ? 'upstream' : endReason,
    })
  }

  function own({ member, params }: Call): Project {
    const project = projects.get(params.id!)
    // Somebody else's project is refused just like a missing one, so the answer does not tell that
    // the id exists. Routes on one project call this before they touch its row or files.
    if (project?.member !== member.id) throw notFound('没有这个项目。')
    return project
  }

  // A content file that holds no record counts as no content, and a result that is no record
  // becomes null, so callers need to check only for null.
  const contentOf = (id: string): Content => {
    const content = readJson(join(dirOf(id), 'result.json'))
    return isRecord(content)
      ? { result: isRecord(content.result) ? content.result : null, choices: content.choices ?? null }
      : { result: null, choices: null }
  }

  function keepContent(project: Project, content: Content, changes: Partial<Project> = {}) {
    // The file is written before the row: if writing throws, the row does not claim a result that
    // was not kept.
    writeJson(join(dirOf(project.id), 'result.json'), content)
    return change(project, { hasResult: content.result !== null, ...changes })
  }

  const shown = ({ member: _member, fileSize: _size, createdAt: _at, ...row }: Project) => row

  const receiveStill = (folder: 'scan' | 'stills') => async (call: Call) => {
    // Owner and number are checked before the body is read, so a refused still leaves no file.
    // Sending the same number again replaces the still.
    const project = own(call)
    const number = indexOf(call.params.index!)
    await call.bodyTo(join(dirOf(project.id), folder, `${number}.jpg`))
  }

  async function segments(call: CallOf<'POST /api/projects/:id/segments'>) {
    const project = own(call)
    const body = await call.json()
    const { from, to } = body
    if (!isNumber(from) || !isNumber(to) || to <= from) throw badRequest()
    // Malformed frames are dropped without a word, and only those left are counted and paid for.
    // The file name is built from a truncated number, so 3.7 reads 3.jpg.
    const stills = asList(body.frames).flatMap((frame): Still[] => {
      if (!isRecord(frame) || !isNumber(frame.i) || !isNumber(frame.t)) return []
      return [{ path: join(dirOf(project.id), 'scan', `${Math.trunc(frame.i)}.jpg`), seconds: frame.t }]
    })
    // The count is checked before the disk is asked for each file, which keeps the lookups to 600
    // at most.
    if (stills.length === 0 || stills.length > maxStills) throw badRequest()
    if (stills.some(({ path }) => !existsSync(path))) throw missingStills()
    const names = languageOf(body.names)
    // Comes after the checks, so a request refused by them leaves the last failure in the row.
    forgetFailure(project)
    const facts = {
      kind: 'segments',
      project,
      taskId: taskIdOf(body),
      names,
      hold: projectPrices.segments,
    } as const
    // The request waits for the work, and the project is not set to "running" here; that is why
    // stopping a search leaves its status as it was.
    return await works.carryOut(call, facts, async ({ signal }) => {
      const range = { fromSeconds: from, toSeconds: to }
      const found = await findSegments(stills, range, { names, care: careOf(body.ai), signal })
      // Kept so that `foundIn` can give the latest findings later without another search.
      writeJson(join(dirOf(project.id), 'segments.json'), found)
      // One credit for every 40 stills begun, from 1 to 10: 40 stills cost 1, 41 cost 2, and 600
      // would come to 15 but cost 10.
      const cost = Math.min(projectPrices.segments, Math.max(1, Math.ceil(stills.length / 40)))
      return { answer: { segments: found }, cost }
    })
  }

  async function elements(call: CallOf<'POST /api/projects/:id/elements'>) {
    const project = own(call)
    const body = await call.json()
    const names = languageOf(body.names)
    // A line of words needs a text and four numbers for its box; others are left out and do not
    // fail the request.
    const words = asList(body.words).filter(
      (word): word is WordLine =>
        isRecord(word) && typeof word.text === 'string' && [word.x, word.y, word.w, word.h].every(isNumber),
    )
    // A picture project has its one picture as still 0 of the scan folder.
    const picture = join(dirOf(project.id), 'scan', '0.jpg')
    if (!existsSync(picture)) throw missingStills()
    forgetFailure(project)
    const facts = {
      kind: 'segments',
      project,
      taskId: taskIdOf(body),
      names,
      hold: projectPrices.elements,
    } as const
    return await works.carryOut(call, facts, async () => {
      const found = await takeApart(picture, { words, names })
      writeJson(join(dirOf(project.id), 'elements.json'), found)
      // The pictures of covered elements take the place of this one.
      writeJson(join(dirOf(project.id), 'known.json'), await knownPicture(picture))
      // Two credits and one more for each element found: two elements cost 4, and from eight on it
      // stays at 10.
      return { answer: { elements: found }, cost: Math.min(projectPrices.elements, 2 + found.length) }
    })
  }

  async function complete(call: CallOf<'POST /api/projects/:id/complete'>) {
    const project = own(call)
    const body = await call.json()
    const covered = asList(body.elements)
      .filter(isRecord)
      .map(({ id, text }) => ({ id: asString(id), text: asString(text) }))
    // Two credits are held, but the work costs 1 however many elements are covered.
    const facts = {
      kind: 'segments',
      project,
      taskId: taskIdOf(body),
      names: languageOf(body.names),
      hold: 2,
    } as const
    return await works.carryOut(call, facts, async () => {
      const pieces: Record<string, string[]> = {}
      // `elements` writes this file, so it speaks of the picture that was last taken apart.
      // Without a known picture the outlines are worked out from the stills.
      const known = readJson(join(dirOf(project.id), 'known.json')) as KnownPicture | null
      // Two pictures for each covered element: what is around it, then the element alone.
      for (const [index, { id, text }] of covered.entries()) {
        // Element 0 has stills 0 and 1, element 1 has 2 and 3; the odd one is the element alone.
        // The list must therefore be in the order in which the stills were sent.
        const alone = join(dirOf(project.id), 'scan', `${2 * index + 1}.jpg`)
        // For a known picture only the size of the still is needed; the shape is looked up by the
        // element's id.
        if (known) pieces[id] = wholeIn(known, id, await sharp(alone).metadata())
        // What goes around a line of letters would fill them.
        else pieces[id] = text ? [] : await completed(alone)
      }
      return { answer: { pieces }, cost: 1 }
    })
  }

  /** Looking again takes back "You stopped it" of the last time. */
  function forgetFailure(project: Project) {
    // With nothing to forget the row is not written, so `updatedAt` does not rise for an ordinary
    // search.
    if (project.endReason === null) return
    // Merging changes into the row could not remove a key, so `errorCode` is left out of a new
    // object. Unlike `change`, this does not alter the object that the caller holds.
    const { errorCode: _code, ...rest } = project
    const status = project.hasResult ? 'done' : 'new'
    const updatedAt = Math.max(rising(), project.updatedAt + 1)
    projects.put({ ...rest, status, error: null, endReason: null, updatedAt })
  }

  const routes: Routes = {
    member: {
      'GET /api/projects': ({ member }) => ({
        projects: projects
          .all()
          .filter(project => project.member === member.id)
          .sort((a, b) => b.createdAt - a.createdAt)
          .map(shown),
      }),
      'POST /api/projects': async call => {
        const body = await call.json()
        const id = body.id == null ? `p_${rising().toString(36)}` : asString(body.id)
        const name = asString(body.name).trim()
        // The id becomes the name of a folder, so slashes and dots are refused; the same
        // characters pass as a part of a path.
        if (!/^[\w-]{1,64}$/.test(id) || !name || (body.hub !== 'get' && body.hub !== 'add'))
          throw badRequest()
        // A repeated request gets the stored row as it is now; whatever else the repeat says is
        // ignored, and `updatedAt` stays.
        const known = projects.get(id)
        // The answer to the first try may have been lost on its way.
        if (known?.member === call.member.id) return { project: shown(known) }
        if (known) throw new Refusal(409, 'taken', '这个项目属于另一个账号。')
        const at = rising()
        const project = projects.put({
          id,
          member: call.member.id,
          hub: body.hub,
          name,
          folder: asString(body.folder),
          fileName: asString(body.fileName) || null,
          fileSize: isNumber(body.fileSize) ? body.fileSize : null,
          duration: isNumber(body.duration) ? body.duration : null,
          status: 'new',
          error: null,
          endReason: null,
          hasResult: false,
          updatedAt: at,
          createdAt: at,
        })
        return { project: shown(project) }
      },
      'GET /api/projects/:id': call => {
        const project = own(call)
        return { project: shown(project), ...contentOf(project.id) }
      },
      'PATCH /api/projects/:id': async call => {
        const project = own(call)
        const body = await call.json()
        // A name that is missing or no string keeps the old one, but one of blanks only is
        // refused. The folder may be set to an empty string.
        const name = typeof body.name === 'string' ? body.name.trim() : project.name
        const folder = typeof body.folder === 'string' ? body.folder : project.folder
        if (!name) throw badRequest()
        // A folder may have come before its video.
        const facts = {
          fileName: asString(body.fileName) || project.fileName,
          fileSize: isNumber(body.fileSize) ? body.fileSize : project.fileSize,
          duration: isNumber(body.duration) ? body.duration : project.duration,
        }
        return { project: shown(change(project, { name, folder, ...facts })) }
      },
      'DELETE /api/projects/:id': call => {
        const project = own(call)
        // Work is stopped before the row and the folder go, as it reads and writes files there.
        // `force` lets a project without a folder be deleted too.
        works.stopProject(project.id)
        projects.remove(project.id)
        rmSync(dirOf(project.id), { recursive: true, force: true })
      },
      'PUT /api/projects/:id/result': async call => {
        const project = own(call)
        const { result, choices } = await call.json()
        if (!isRecord(result)) throw badRequest()
        const ended = { status: 'done', error: null, endReason: null } as const
        return { project: shown(keepContent(project, { result, choices: choices ?? null }, ended)) }
      },
      'PATCH /api/projects/:id/choices': async call => {
        const project = own(call)
        const { regular, lines } = await call.json()
        if (!isRecord(lines)) throw badRequest()
        // Result and choices share one file, so the result is read and written back with the new
        // choices, which replace the old ones whole.
        const { result } = contentOf(project.id)
        keepContent(project, { result, choices: { regular: asString(regular) || null, lines } })
      },
      'POST /api/projects/:id/stop': call => {
        const project = own(call)
        works.stopProject(project.id)
        // A search that the application waits for is no state of the project: its end leaves what was there before.
        if (project.status === 'running') endRun(project, 'stopped')
        // `endRun` changed this same object, so the answer shows the state after the stop.
        return { project: shown(project) }
      },
      'PUT /api/projects/:id/scan/:index': receiveStill('scan'),
      'PUT /api/projects/:id/stills/:index': receiveStill('stills'),
      'GET /api/projects/:id/frames/:index': call =>
        fileAnswer(join(dirOf(own(call).id), 'stills', `${indexOf(call.params.index!)}.jpg`), 'image/jpeg'),
      'POST /api/projects/:id/segments': segments,
      'POST /api/projects/:id/elements': elements,
      'POST /api/projects/:id/complete': complete,
      // Comparison videos were made by an earlier service; no project here has one.
      'GET /api/projects/:id/extractions/latest': call => {
        // Called only for its refusal: a project that is missing or belongs to another member
        // still answers 404.
        own(call)
        return { extraction: null }
      },
    },
  }

  return {
    routes,
    own,
    // Does not check the owner, unlike `own`; a caller that acts for a member has to compare
    // `member` itself.
    get: (id: string) => projects.get(id),
    change,
    contentOf,
    keepContent,
    endRun,
    /** What the finder saw in the video or picture when it was last asked. */
    foundIn: (id: string): { segments: JsonRecord[]; elements: JsonRecord[] } => ({
      segments: asList(readJson(join(dirOf(id), 'segments.json'))).filter(isRecord),
      elements: asList(readJson(join(dirOf(id), 'elements.json'))).filter(isRecord),
    }),
  }
}

const missingStills = () => new Refusal(422, 'no-frames', '还没有收到画面。')

/**
 * Takes one to six digits and refuses signs, dots and slashes with 404. Leading zeros fall away,
 * so "007" and "7" name the same file.
 */
function indexOf(text: string): number {
  if (!/^\d{1,6}$/.test(text)) throw notFound()
  return Number(text)
}
