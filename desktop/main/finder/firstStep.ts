// The first step of the get hub for videos: small stills over the part that the member chose go to the server,
// whose AI names the segments that hold effects.

import { rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isNumber, isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import type { AiPick } from '../../../shared/server/aiChoices'
import type { FoundSegment, Span } from '../../../shared/server/finder'
import { pathTo } from '../../../shared/server/pathTo'
import type { Hub } from '../../../shared/server/projects'
import type { NamesLanguage, ServerAnswer } from '../../bridge/account'
import type { PageId } from '../../bridge/contract'
import type { FoundElements, FoundSegments } from '../../bridge/found'
import { orCancelled } from '../base/cancelling'
import { readJson } from '../base/jsonFiles'
import { onVideo } from '../base/onVideo'
import type { CallServer, UploadServer } from '../base/serverCall'
import { probe } from '../media/probe'
import { extractScan, type VideoStill } from '../media/stills'
import type { FinderRuns, FindingContext } from './finderRuns'
import { MAX_IMAGES, scanPlan } from './scanPlan'
import { type Keeping, keepingStills } from './shownStills'

/**
 * Limits how many stills are read into memory and sent at the same time.
 */
const UPLOADS_AT_ONCE = 4
const SEGMENTS = 'segments.json'

/**
 * What the step needs from outside: the project's paths and hub, the shared runs that allow one
 * run per project, and the two ways to the server.
 */
export type FirstStepDeps = {
  projects: {
    videoPathOf: (id: string) => string | null
    hubOf: (id: string) => Hub | null
    workDir: (id: string) => string
  }
  runs: FinderRuns
  /** What the picture finder last found in a picture project. */
  shownElements: (id: string) => FoundElements | null
  call: CallServer
  upload: UploadServer
}

export function createFirstStep({ projects, runs, shownElements, call, upload }: FirstStepDeps) {
  const segmentsFile = (id: string) => join(projects.workDir(id), SEGMENTS)

  // Takes stills, uploads them, asks the server for segments and saves the answer, all inside one
  // run of the project. A refusal at any stage ends the run with that answer and leaves the
  // segments saved earlier in place.
  async function findSegments(
    id: string,
    range: Span,
    page: PageId,
    names: NamesLanguage,
    ai: AiPick | null = null,
  ): Promise<ServerAnswer> {
    // A function and not a fixed path, so that each use asks the project anew.
    const video = () => projects.videoPathOf(id)
    // Checked before the run starts, so a project without a video or of another hub opens no task
    // report.
    if (!video() || projects.hubOf(id) !== 'get') return { status: 404, json: { code: 'no-video' } }

    const folder = join(projects.workDir(id), 'scan')
    const look = async (context: FindingContext, { shows }: Keeping): Promise<ServerAnswer> => {
      const { signal, send, begin, log, asking } = context
      begin('stills')
      const facts = await onVideo(video, file => probe(file, signal))
      const { from, to, every, expected } = scanPlan(facts, range)
      // The count can pass what the plan expected, so progress is capped at 1: 12 stills of 10
      // expected still give 1.
      const sendScan = (count: number) => send('scan', Math.min(1, count / expected), { count, every, from })
      sendScan(0)
      const taken = await onVideo(video, file => extractScan(file, folder, from, to, every, signal, sendScan))
      const stills = taken.slice(0, MAX_IMAGES) // one more can show the very end
      const seconds = `${from.toFixed(1)}-${to.toFixed(1)} s`
      log(`${factsText(facts)}; ${seconds}, ${stills.length} stills, one every ${every} s`)
      // Stops before anything is uploaded, since the server would have nothing to look at.
      if (stills.length === 0) return { status: 422, json: { code: 'no-frames' } }

      send('upload', 0)
      begin('upload')
      const refused = await uploadScan(id, stills, context)
      if (refused) return refused

      send('looking', 0)
      begin('find', 'claude')
      // Only index and time are sent. The index is the one each still was uploaded under, which
      // lets the server match the two.
      const frames = stills.map(({ i, t }) => ({ i, t }))
      const answer = await asking(task =>
        call('POST', pathTo('/api/projects/:id/segments', { id }), {
          task,
          frames,
          from,
          to,
          names,
          ...(ai && { ai }),
        }),
      )
      // Also hands on a 200 without a list of segments, so that nothing malformed gets saved over
      // an earlier result.
      if (answer.status !== 200 || !Array.isArray(answer.json.segments)) return answer
      const segments = answer.json.segments as FoundSegment[]
      // Of a very short video the scan plans for more than there is.
      const part = { from, to: Math.min(to, facts.duration) }
      // With a chosen end of 10 s and a video of 8 s, the saved part ends at 8.
      const found: FoundSegments = { ...part, every, count: stills.length, segments, at: Date.now() }
      // Saved before the stills are declared shown, so a failed write does not get that far.
      writeAtomic(segmentsFile(id), JSON.stringify(found))
      shows(stills)
      log(segments.map(({ id: name, kind, title }) => `${name} ${kind} ${title}`).join('\n'))
      return { status: 200, json: found }
    }
    // The run wraps the keeping of the stills, so the scan folder is touched only by the one run
    // that holds the project.
    return runs.finding(id, page, context => keepingStills(folder, keeping => look(context, keeping)))
  }

  // Answers the refusal of a still, or null when the server has them all.
  async function uploadScan(id: string, stills: VideoStill[], { signal, send }: FindingContext) {
    let refused: ServerAnswer | null = null
    // Shared by all workers. Reading and raising it happens without a wait in between, so no two
    // of them take the same still.
    let next = 0
    let done = 0
    async function uploadSome() {
      while (!refused && !signal.aborted) {
        const still = stills[next++]
        if (!still) return
        const bytes = await readFile(still.file)
        const path = pathTo('/api/projects/:id/scan/:index', { id, index: still.i })
        const answer = await upload(path, bytes, 'image/jpeg', {}, signal)
        // The other workers see this before their next still and stop. Uploads already under way
        // still finish, and a later refusal replaces an earlier one.
        if (answer.status !== 200) refused = answer
        send('upload', ++done / stills.length)
      }
    }
    // Three stills start three workers, and a hundred start four.
    const workers = Array.from({ length: Math.min(UPLOADS_AT_ONCE, stills.length) }, uploadSome)
    await orCancelled(Promise.all(workers), signal)
    // The cast is needed because the compiler does not follow the assignment made inside the
    // workers and would take the value for null.
    return refused as ServerAnswer | null
  }

  /** What the first step last found, for a picture its elements. */
  function savedSegments(id: string): FoundSegments | FoundElements | null {
    if (runs.isPicture(id)) return shownElements(id)
    const saved = readJson(segmentsFile(id))
    // A file that is absent or has another shape counts as nothing found. The segments themselves
    // are not looked into.
    const isFound =
      isRecord(saved) && Array.isArray(saved.segments) && isNumber(saved.from) && isNumber(saved.to)
    return isFound ? (saved as FoundSegments) : null
  }

  function clearSegments(id: string) {
    // Covers the results of videos and of pictures alike, and the force option lets names that do
    // not exist pass without an error.
    for (const name of [SEGMENTS, 'elements.json', 'elements', 'scan']) {
      rmSync(join(projects.workDir(id), name), { recursive: true, force: true })
    }
  }

  return { findSegments, savedSegments, clearSegments }
}

/** A video's facts as a line of its report. */
export const factsText = (video: { width: number; height: number; fps: number; duration: number }) =>
  `${video.width}x${video.height} ${Number(video.fps.toFixed(2))} fps ${video.duration.toFixed(1)} s`
