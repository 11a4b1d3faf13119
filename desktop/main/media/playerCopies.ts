// Many videos play in no browser, or not as they are: phones record H.265 and HDR, editing programs write ProRes. The
// player gets a small copy of them, made once and kept in the project's work folder.

import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isUnfinished, wholeFile, writeAtomic } from '../../../shared/node/wholeFile'
import type { PlayableVideo } from '../../bridge/projects'
import { isCancelled } from '../base/cancelling'
import { listDir } from '../base/folders'
import { onVideo } from '../base/onVideo'
import { report } from '../base/report'
import { statsOf } from '../base/statsOf'
import { slots } from '../base/turns'
import { matrixOf, plainPicture } from './drawnOverVideo'
import { ffmpegPath, progressOf, run } from './ffmpeg'
import { LATE_START, probe, type VideoFacts } from './probe'
import { pictureStream, shownPicture } from './shownPicture'

export type PlayerCopyDeps = {
  workDir: (projectId: string) => string
  videoPathOf: (projectId: string) => string | null
  /** The finder is at work on the project. */
  isSearched: (projectId: string) => boolean
  tell: (project: string, video: PlayableVideo) => void
}
type Making = { progress: number; stop: AbortController }

/** In the project's work folder. */
export const PLAYER_COPY = 'player.mp4'
const AT_ONCE = 2
const LONGEST_EDGE = 1280

export function createPlayerCopies({ workDir, videoPathOf, isSearched, tell }: PlayerCopyDeps) {
  const inTurn = slots(AT_ONCE)
  const making = new Map<string, Making & { ended: Promise<void> }>()
  const copyOf = (projectId: string) => join(workDir(projectId), PLAYER_COPY)

  /** Members put a newer cut in the place of their video, and a recording may still grow: what shows it comes anew. */
  async function dropOutdated(projectId: string): Promise<void> {
    const video = videoPathOf(projectId)
    const bytes = video && statsOf(video)?.size
    if (!bytes) return
    const dir = workDir(projectId)
    const note = join(dir, 'video-bytes')
    const noted = existsSync(note) ? readFileSync(note, 'utf8') : null
    if (noted === String(bytes)) return
    const outdated = making.get(projectId)
    if (noted && outdated) {
      outdated.stop.abort()
      await outdated.ended
      return dropOutdated(projectId)
    }
    const kept = noted ? keptIn(dir, { isSearched: isSearched(projectId) }) : []
    for (const name of kept) rmSync(join(dir, name), { recursive: true, force: true })
    mkdirSync(dir, { recursive: true })
    writeAtomic(note, String(bytes))
  }

  /** `fails`: the page has tried to play the video itself. */
  async function playable(projectId: string, { fails }: { fails: boolean }): Promise<PlayableVideo | null> {
    const video = videoPathOf(projectId)
    if (!video) return null
    const facts = await probe(video).catch(() => null)
    if (!facts) return { plays: 'never', progress: 0, duration: 0, width: 0, height: 0, bytes: 0 }
    await dropOutdated(projectId)
    if (existsSync(copyOf(projectId))) return answer(facts, 'copy', 1)
    const isOff = showsOtherwise(facts)
    const { hdr, isInterlaced } = facts.picture
    if (fails || isOff || hdr || isInterlaced) startMaking(projectId, facts, { anew: fails })
    // Until the copy is there, the colours of a film in HDR are near enough, and so are torn edges.
    return answer(facts, fails || isOff ? 'not-yet' : 'itself', making.get(projectId)?.progress)
  }

  function startMaking(projectId: string, facts: VideoFacts, how: { anew: boolean }) {
    if (making.has(projectId)) return
    const work = { progress: 0, stop: new AbortController() }
    const ended = make(projectId, facts, work, how).finally(() => making.delete(projectId))
    making.set(projectId, Object.assign(work, { ended }))
  }

  async function make(projectId: string, facts: VideoFacts, work: Making, { anew }: { anew: boolean }) {
    const { signal } = work.stop
    const onProgress = (progress: number) => {
      work.progress = progress
      tell(projectId, answer(facts, 'not-yet', progress))
    }
    try {
      await inTurn(
        () =>
          onVideo(
            () => videoPathOf(projectId),
            async video => {
              const args = ['-y', '-loglevel', 'error', '-progress', 'pipe:1', '-i', video]
              const written = [...args, ...(await copyArgs(video, facts, { anew })), '-f', 'mp4']
              await wholeFile(copyOf(projectId), part => {
                const background = { background: true }
                return run(
                  ffmpegPath(),
                  [...written, part],
                  signal,
                  progressOf(facts.duration, onProgress),
                  background,
                )
              })
            },
          ),
        signal,
      )
      tell(projectId, answer(facts, 'copy', 1))
    } catch (error) {
      if (isCancelled(error)) return
      report('A video could not be made playable', error)
      tell(projectId, answer(facts, 'never'))
    }
  }

  return {
    playable,
    dropOutdated,
    /** Before the project's files go. */
    stop: (projectId: string) => making.get(projectId)?.stop.abort(),
  }
}

/** What a work folder keeps of its video, but for the stills that somebody is taking just now. */
function keptIn(workDir: string, { isSearched }: { isSearched: boolean }): string[] {
  const strip = listDir(join(workDir, 'strip')).filter(name => !isUnfinished(name))
  const ofSearches = isSearched ? [] : ['frames', 'scan']
  return [PLAYER_COPY, 'poster.jpg', ...strip.map(name => join('strip', name)), ...ofSearches]
}

const answer = (
  { duration, width, height, bytes }: VideoFacts,
  plays: PlayableVideo['plays'],
  progress = 0,
): PlayableVideo => ({ plays, progress, duration, width, height, bytes })

export type PlayerCopies = ReturnType<typeof createPlayerCopies>

/** Browsers count the time of a file from its 0, and of several videos in it they choose by rules of their own. */
const showsOtherwise = ({ startSeconds, picture }: VideoFacts) =>
  Math.abs(startSeconds) >= LATE_START || !picture.isOnlyOne

async function copyArgs(video: string, facts: VideoFacts, { anew }: { anew: boolean }): Promise<string[]> {
  const { codec, pixelFormat, hdr, isInterlaced } = facts.picture
  // One sound that ffmpeg cannot read would cost the whole copy.
  const track = facts.sounds.findIndex(name => name !== null)
  const sound = track === -1 ? [] : ['-map', `0:a:${track}`, '-c:a', 'aac', '-b:a', '160k', '-ac', '2']
  const streams = [...pictureStream(facts), ...sound, '-movflags', '+faststart']
  const isPlain = /^(h264|vp9|av1)$/.test(codec) && pixelFormat === 'yuv420p' && !hdr && !isInterlaced
  if (isPlain && !anew) return [...streams, '-c:v', 'copy']
  const filters = [
    ...(await shownPicture(video, undefined, { width: LONGEST_EDGE, height: LONGEST_EDGE })),
    ...plainPicture(matrixOf(facts.picture)),
  ]
  // With a whole picture every half second, the player goes through the film as quickly as a hand moves.
  const code = [
    '-c:v',
    'libx264',
    '-preset',
    'veryfast',
    '-crf',
    '21',
    '-force_key_frames',
    'expr:gte(t,n_forced/2)',
  ]
  return [...streams, '-vf', filters.join(), '-fps_mode', 'vfr', ...code]
}
