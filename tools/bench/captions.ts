/*
 * Measures the export of a captioned video against a direct call of ffmpeg, and the splitting of
 * words into caption lines against the same work in two halves. Each row is a function that
 * prepares its input and returns the two measurements. In the export row both sides share a
 * temporary folder, and the direct call reads the subtitle file that the export has written there,
 * so the export has to run first.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { linesOf } from '../../desktop/main/media/captionLines'
import { ffmpegPath, run } from '../../desktop/main/media/ffmpeg'
import { createProjectExport } from '../../desktop/main/projects/projectExport'
import type { BenchRows } from '../benchRow'

const timed = async (work: () => unknown) => {
  const begunAt = performance.now()
  await work()
  return performance.now() - begunAt
}

/**
 * Each word begins where the one before it ends, so there is no pause to break a line at: word 5
 * is 展, from 5 to 6.
 */
const wordsOf = (count: number) =>
  Array.from({ length: count }, (_, at) => ({ w: '发展方向'[at % 4]!, s: at, e: at + 1 }))

export const rows: BenchRows = [
  async () => {
    const dir = mkdtempSync(join(tmpdir(), 'bench-export-'))
    const video = join(dir, 'in.mp4')
    const make = ['-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:d=10', '-f', 'lavfi', '-i', 'sine=d=10']
    await run(ffmpegPath(), ['-y', '-v', 'error', ...make, '-pix_fmt', 'yuv420p', video])
    const { exportProject } = createProjectExport({
      videoPathOf: () => video,
      outputDirOf: () => join(dir, 'output'),
      workDir: () => join(dir, 'work'),
      fontOfExport: async () => ({ name: 'Liberation Sans', dir: join(dir, 'work'), missing: false }),
      // Says no to every cue that is given, so the export draws no effects and its time is that of
      // plain captions.
      isTrackEffect: (value): value is never => !value,
      drawEffectTrack: async () => [],
      exportedEffect: id => ({ id, source: null }),
    })
    const context = { signal: new AbortController().signal, progress: () => {}, exported: () => {} }
    const look = { kind: 'regular', color: '#FFFFFF', y: 0.8, size: 0.06, stroke: '#000000' }
    // The second cue runs from 2 to 3.5, and the last ends at 9.5, inside the ten seconds of the
    // video.
    const cues = Array.from({ length: 5 }, (_, at) => ({
      start: at * 2,
      end: at * 2 + 1.5,
      text: 'Hello',
      look,
    }))
    const captions = `ass=${join(dir, 'work', 'export', 'subtitles.ass')}:fontsdir=${join(dir, 'work')}`
    const byHand = [
      ...['-y', '-v', 'error', '-i', video, '-vf', captions, '-c:v', 'libx264', '-preset', 'medium'],
      ...[
        '-crf',
        '18',
        '-pix_fmt',
        'yuv420p',
        '-c:a',
        'copy',
        '-movflags',
        '+faststart',
        join(dir, 'hand.mp4'),
      ],
    ]
    return {
      name: 'export of a video with captions, 10 s at 1080p',
      unit: 'ms',
      ours: () =>
        timed(async () => {
          const answer = await exportProject('p1', 'mp4', cues, 'en', context)
          // A failed export would otherwise count as a very quick one.
          if (!answer.ok) throw new Error(answer.error)
        }),
      against: {
        name: 'the same ffmpeg command by hand',
        measure: () => timed(() => run(ffmpegPath(), byHand)),
      },
      close: () => rmSync(dir, { recursive: true }),
    }
  },
  () => ({
    name: 'caption lines of 20,000 words without a pause',
    unit: 'ms',
    ours: () => timed(() => linesOf(wordsOf(20_000), 'zh')),
    against: {
      name: 'half as many words, twice',
      // Shows whether the time grows in step with the words. If it does, the ratio is near 1; if
      // it grew with their square, one run of 20,000 would cost 4 units against 1 + 1, a ratio of
      // 2.
      measure: () => timed(() => [1, 2].map(() => linesOf(wordsOf(10_000), 'zh'))),
    },
  }),
]
