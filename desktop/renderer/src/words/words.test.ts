/*
 * Checks how the word tables merge, how counts and values compose into texts, what the system
 * rules reword and leave alone, and how picture and failure words are chosen. The reworded tables
 * are built once while the file loads; `reworded` returns new objects, so the plain `en` and `zh`
 * stay as they were.
 */
import { expect, test } from 'vitest'
import { resolveLang } from '../state/lang'
import { LINUX_RULES, reworded, WINDOWS_RULES } from './say'
import { en, zh } from './tables'
import { failureText, forPicture } from './useStrings'

test('no key stands in two tables, where one would hide the other', () => {
  // Some matched modules, such as `say.ts`, export no `en` and add no keys. `failures.ts` is left
  // out because its `en` sits under one key instead of being spread.
  const tables = import.meta.glob<{ en?: object }>(
    ['./*.ts', '!./*.test.ts', '!./tables.ts', '!./failures.ts'],
    {
      eager: true,
    },
  )
  const keys = Object.values(tables).flatMap(table => Object.keys(table.en ?? {}))
  // A key in two tables stands twice on the left but once in the merged `en`, so the lists differ
  // in length.
  expect([...keys, 'failures'].sort()).toEqual(Object.keys(en).sort())
})

const onWindows = { en: reworded(en, WINDOWS_RULES.en), zh: reworded(zh, WINDOWS_RULES.zh) }

test.each([
  ['system', 'zh-Hant-TW', 'zh'],
  ['system', 'ZH-cn', 'zh'],
  ['system', 'ja-JP', 'en'],
  ['system', '', 'en'],
  ['en', 'zh-CN', 'en'],
] as const)('preference %s on a %s system speaks %s', (lang, systemLang, resolved) =>
  expect(resolveLang(lang, systemLang)).toBe(resolved),
)

// The texts are made while this list is built, so a function that throws stops the file from
// loading rather than failing one case.
test.each([
  [
    en.signOutLoses(2, 1),
    '2 unsent chat drafts will be forgotten on this computer. 1 task that needs the server will stop.',
  ],
  [zh.signOutLoses(1, 2), '1 段没发出的 Chat 草稿会从这台电脑上清掉。2 个要用到服务器的任务会停下。'],
  [en.signOutLoses(0, 0), ''],
  [en.credits(0), '0 credits'],
  [en.refunded(''), 'Refunded'],
  [en.ledgerState.failed('Trip', 'no sound'), 'Trip · failed, not charged (no sound)'],
  [en.update.rebuild.hint(1, ''), 'New changes in the source'],
  [en.update.rebuild.hint(1, 'Fix the timeline'), 'Fix the timeline'],
  [zh.update.both.hint(null, 2), '服务器版本未知、应用 2 个改动'],
  [en.update.required.downloading(0), 'Downloading 0%'],
  [en.kitchen.baking(1, 0, 1), 'Baking your effect'],
  [en.kitchen.baking(1, 0, 3), 'Baking one effect'],
  [en.kitchen.baking(2, 1, 4), 'Baking 2 effects together, 1 of 4 out'],
  [zh.kitchen.baking(2, 1, 4), '2 个特效一起烤，4 个里出炉了 1 个'],
  [zh.pic.kitchen.baking(2, 1, 4), '2 个元素一起烤，出炉 1 / 4'],
  [en.detail.items('lines', '', '2'), 'Line 2'],
  [en.detail.items('lines', '', '1–3'), 'Lines 1–3'],
  [en.detail.items('rings', 'Ring', '2'), 'Ring 2'],
  [en.gallery.problem('src/Effect.tsx', 0, 'Unexpected token'), 'src/Effect.tsx: Unexpected token'],
  [en.agent.bytes(9999), '9999 bytes'],
  [en.agent.bytes(15_500), '16 KB'],
  [en.agent.seconds(9.96), '10.0 s'],
  [zh.agent.seconds(12.5), '13 秒'],
  [en.agent.exit(null), 'stopped (time limit)'],
  [en.agent.group({ command: 1 }), 'Ran 1 command'],
  [en.agent.group({ other: 1, read: 2 }), 'Read 2 files, 1 other step'],
  [zh.agent.group({ read: 2, other: 1 }), '读了 2 个文件、另外 1 步'],
  [en.agent.group({}), ''],
  [en.tasks.summary(1, 1), '1 task · 1 credit used'],
  [en.tasks.summary(3, 0), '3 tasks · 0 credits used'],
])('composes %s', (text, expected) => expect(text).toBe(expected))

// The last row runs after the Windows calls above it and would read 'Recycle Bin' if `reworded`
// didn't put the outer rules back.
test.each([
  [onWindows.en.showInFinder, 'Show in Explorer'],
  [onWindows.zh.showInFinder, '在资源管理器中显示'],
  [onWindows.zh.gallery.reveal, '在资源管理器中显示'],
  [onWindows.zh.subtitleFont.system, '这台电脑上安装的'],
  [onWindows.en.usageLines[0], 'Your videos stay on your PC and are never uploaded.'],
  [
    onWindows.en.failures['no-speech'],
    'No speech was recognized in this video. Chinese is not supported on Windows yet.',
  ],
  [onWindows.en.gallery.trashedOne('Glow'), 'Moved “Glow” to the Recycle Bin.'],
  [onWindows.zh.subtitleFont.missing('Heiti'), '选的字体「Heiti」在这台电脑上找不到，现在用默认字体。'],
  [onWindows.zh.agent.group({ trash: 2 }), '把 2 个文件移到回收站'],
  // What the member and the AI named keeps its name.
  [onWindows.en.ended.toast('Mac trip'), 'Mac trip is ready to look at.'],
  [onWindows.zh.ended.toast('Macaron'), '「Macaron」有新结果了'],
  [onWindows.en.gallery.problem('src/Finder.tsx', 3, 'Mac'), 'src/Finder.tsx line 3: Mac'],
  // The rules end with the call that they were set for.
  [en.gallery.trashedOne('Glow'), 'Moved “Glow” to the Trash.'],
])('on Windows: %s', (text, expected) => expect(text).toBe(expected))

const onLinux = { en: reworded(en, LINUX_RULES.en), zh: reworded(zh, LINUX_RULES.zh) }

// The English rules for Linux keep 'Trash', so only the Windows pattern forbids it.
test.each([
  { system: 'Windows', words: onWindows, foreign: /\b(Mac|Finder|Trash)\b|访达|废纸篓/ },
  { system: 'Linux', words: onLinux, foreign: /\b(Mac|Finder)\b|访达|废纸篓/ },
])('no text on $system speaks of the Mac', ({ words, foreign }) => {
  const texts = (words: unknown): string[] => {
    // Numbers stand in for all arguments: `kitchen.baking(1, 2, 3)` gives 'Baking one effect, 2 of
    // 3 out'. The result is walked again, so it may be more than a string.
    if (typeof words === 'function') return texts(words(1, 2, 3))
    if (typeof words === 'object' && words !== null) return Object.values(words).flatMap(texts)
    return [String(words)]
  }
  const left = [...texts(words.en), ...texts(words.zh)]
  // An empty walk would pass the next check, so the count proves that texts were found.
  expect(left.length).toBeGreaterThan(1500)
  expect(left.filter(text => foreign.test(text))).toEqual([])
})

// `seg.back` has no picture wording and falls through to the video one, and the top-level
// `skipped` is not replaced at all.
test('a picture project has its own words over those of a video, and one table of them', () => {
  const picture = forPicture(en)
  expect(forPicture(en)).toBe(picture)
  expect(picture.notHere).toBe('Picture not on this Mac')
  expect(picture.seg.find).toBe('Get elements')
  expect(picture.seg.back).toBe(en.seg.back)
  expect(picture.skipped('a.txt')).toBe('Not a readable video: a.txt')
})

// A known code beats the server's text in both languages. 'cancelled' is not in the table, so
// Chinese shows the server's words and English the fallback. 'toString' is inherited by plain
// objects, and a lookup without `Object.hasOwn` would return a function.
test.each([
  ['en', 'no-video', '视频不见了', en.failures['no-video']],
  ['zh', 'no-video', '服务器的话', zh.failures['no-video']],
  ['zh', 'cancelled', '已取消', '已取消'],
  ['en', 'cancelled', '已取消', 'Didn’t finish'],
  ['zh', undefined, '', 'Didn’t finish'],
  ['en', 'toString', undefined, 'Didn’t finish'],
] as const)('%s, code %s, server text "%s": %s', (lang, code, serverText, expected) =>
  expect(failureText(lang, code, serverText, 'Didn’t finish')).toBe(expected),
)
