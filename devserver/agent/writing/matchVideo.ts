// Holds a new effect against the video that it was made from, and has the measuring kit mend what is off.

import { type Cue, isCue } from '../../../shared/effectFormat'
import { asList } from '../../../shared/narrow'
import { type Hand, RunFailure } from '../runs'
import { judgeDrawing } from '../seeing/judgeDrawing'
import { build } from './buildEffect'
import { jsonIn } from './findFolder'
import type { EffectFiles } from './seenToFiles'

/** With less of the drawing found in the video, it shows something else. */
const leastAlike = 0.6
const goodLikeness = 0.8

type Match = {
  /** The effect's folder, as the next one. */
  effect: string
  project: string
  canvas: { width: number; height: number }
  files: EffectFiles
  /** When the original was looked at. */
  seconds: number
  /** What was asked to look otherwise is not held against the video. */
  isAsSeen: boolean
  /** Called once the effect is worth showing. */
  show: () => void
}

/** Fails when the effect does not look like the video: the member is better off without it. */
export async function matchVideo(hand: Hand, match: Match): Promise<void> {
  const { effect, project, canvas, files, seconds, isAsSeen, show } = match
  const cues = asList(jsonIn(files.files['content.json']!).cues).filter(isCue)
  const main = cues.find(({ start, end }) => start <= seconds && seconds < end) ?? cues[0]!
  const others = cues.filter(cue => cue !== main)
  const times = [...new Set([main, others[0] ?? main, others.at(-1) ?? main])].map(middleOf)

  async function likeness(): Promise<number> {
    const shares = await judgeDrawing(await hand.tool('render', { effect, project, times }), canvas)
    const drawn = shares.filter(share => share !== null)
    if (drawn.length === 0) throw new RunFailure('extract-unfinished', 'the effect draws nothing')
    const alike = drawn.reduce((sum, share) => sum + share, 0) / drawn.length
    hand.think(`${Math.round(alike * 100)} %`)
    return alike
  }

  async function mend(before: number) {
    const { ok } = await hand.tryTool('fit', { effect, project, cue: main.id, frames: [] })
    if (!ok || (await likeness()) >= before) return
    await hand.tool('write_file', {
      path: `${effect}/template.json`,
      content: files.files['template.json'],
    })
    await build(hand, effect)
  }

  const alike = await likeness()
  // No other numbers would mend that.
  if (isAsSeen && alike < leastAlike) {
    throw new RunFailure('extract-unfinished', 'what the effect draws does not look like the video')
  }
  show()
  if (isAsSeen && alike < goodLikeness) await mend(alike)
}

const middleOf = ({ start, end }: Cue) => Math.round(((start + end) / 2) * 1000) / 1000
