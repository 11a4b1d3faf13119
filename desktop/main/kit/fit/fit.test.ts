import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openKit } from '../../../../tools/openKit'
import { writeJson } from '../../base/jsonFiles'
import { ffmpegPath, run } from '../../media/ffmpeg'
import { fit } from './fit'
import { fitValues } from './fitValues'
import { filmTitle, makeTitle, type TitleTemplate, titleTemplate } from './testTitle'

vi.mock('./fitValues', async original => {
  const real = await original<typeof import('./fitValues')>()
  return { fitValues: vi.fn(real.fitValues) }
})

const template = titleTemplate({ width: 1280, height: 720, fps: 30 })
const FRAMES = 20
let home: string
let video: string
let kit: Awaited<ReturnType<typeof openKit>>
beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'fit-'))
  video = join(home, 'title.mp4')
  kit = await openKit()
  kit.linkHere()
  await filmTitle(makeTitle(home, 'Original', template, FRAMES), video, template, FRAMES)
})
afterAll(async () => {
  await kit.close()
  rmSync(home, { recursive: true, force: true })
})

/** An effect whose values differ from the film's. */
function rebuilt(name: string, change: (parts: TitleTemplate['parts']) => void) {
  const own = structuredClone(template)
  change(own.parts)
  const dir = makeTitle(home, name, own, FRAMES)
  const file = join(dir, 'template.json')
  return {
    args: { dir, video, cue: 'title_1', frames: [], out: join(home, name) },
    text: () => readFileSync(file, 'utf8'),
    parts: () => JSON.parse(readFileSync(file, 'utf8')).parts as TitleTemplate['parts'],
  }
}

test('a title that is off in place, size and time comes back to its video', async () => {
  const { args, parts } = rebuilt('Moved', ({ title }) => {
    title.styles.x += 12
    title.styles['font-size'] *= 1.05
    title.styles['in-frames'] -= 2
    title.styles.opacity = 0.99
  })
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0) // a busy computer gets as far as any other
  const { text, files } = await fit(args)
  clock.mockRestore()
  const { styles } = parts().title
  expect(Math.abs(styles.x - 240)).toBeLessThan(1.5)
  expect(Math.abs(styles['font-size'] - 90)).toBeLessThan(0.9)
  expect([styles['in-frames'], styles.opacity]).toEqual([12, 0.99])
  expect(text).toMatch(/^自动调准了 \d 个数（差得多的从 \d+ 处到 0 处），已写进 template.json：/)
  expect(text).toMatch(/title\.in-frames 10→12/)
  expect(text).toMatch(/\n结论：(\d+) 帧里 \1 帧量到的都差不到 5 像素/)
  expect(files).toHaveLength(1)
})

test('thin letters that the film has blurred come back, too', async () => {
  const thin = structuredClone(template)
  thin.parts.title.styles['font-size'] = 56
  thin.parts.plate.styles.width = 0
  const sharp = join(home, 'sharp.mp4')
  await filmTitle(makeTitle(home, 'Thin', thin, FRAMES), sharp, thin, FRAMES)
  const film = join(home, 'thin.mp4')
  await run(ffmpegPath(), ['-v', 'error', '-i', sharp, '-vf', 'gblur=2.5', '-crf', '18', film])
  const { args, parts } = rebuilt('Thin again', ({ title, plate }) => {
    Object.assign(title.styles, { x: 231, y: 337, 'font-size': 53 })
    plate.styles.width = 0
  })
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0)
  await fit({ ...args, video: film, frames: [23, 25, 27, 29] })
  clock.mockRestore()
  const { x, y, 'font-size': size } = parts().title.styles
  expect(Math.hypot(x - 240, y - 330)).toBeLessThan(3)
  expect(Math.abs(size - 56)).toBeLessThan(1)
})

test('an effect with a rate of its own is compared with the frames of its time', async () => {
  const slower = join(home, 'slower.mp4')
  await run(ffmpegPath(), ['-v', 'error', '-i', video, '-vf', 'fps=15:round=up', '-crf', '12', slower])
  const { args, text } = rebuilt('Faster', () => {})
  const before = text()
  const { text: report } = await fit({ ...args, video: slower })
  expect(report).toMatch(/^结论：(\d+) 帧里 \1 帧量到的都差不到 5 像素/)
  expect(text()).toBe(before)
})

test('numbers that make it worse are taken back, byte for byte', async () => {
  const { args, text } = rebuilt('Worse', ({ title }) => {
    title.styles.y += 8
  })
  const before = text()
  vi.mocked(fitValues).mockImplementationOnce(async ({ dir, template }) => {
    const parts = template.parts as TitleTemplate['parts']
    parts.title.styles.y += 20
    writeJson(join(dir, 'template.json'), template)
    return { changes: [{ name: 'title.y', from: 338, to: 358 }], left: 0.9 }
  })
  const answer = await fit(args)
  expect(text()).toBe(before)
  expect(answer.text).toMatch(/^剩下的差别不是调几个数能对上的/)
})

test('what lies somewhere else altogether is not tuned', async () => {
  vi.mocked(fitValues).mockClear()
  const { args } = rebuilt('Elsewhere', ({ title, plate }) => {
    title.styles.y -= 250
    plate.styles.top -= 250
  })
  const { text } = await fit({ ...args, frames: [25, 28] })
  expect(fitValues).not.toHaveBeenCalled()
  expect(text).toMatch(/没有动 template.json。\nf25 /)
})

test('a comparison of nothing is no success', async () => {
  const { args } = rebuilt('Nothing', () => {})
  await expect(fit({ ...args, frames: [0, 5, 99] })).rejects.toThrow('这一条里没有帧可比。')
  await expect(fit({ ...args, cue: 'other' })).rejects.toThrow('content.json 里没有这一条：other')
})
