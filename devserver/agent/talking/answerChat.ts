// Answers what members say in a chat, by plain rules: it changes the colours, sizes and times of effects, and runs
// commands that it is told to run.

import { linkedEffect } from '../../../shared/effectFormat'
import { asList, asString, isRecord, type JsonRecord } from '../../../shared/narrow'
import type { Language } from '../../../shared/vocabulary'
import type { Project } from '../../projects'
import type { Hand, Script } from '../runs'
import { build } from '../writing/buildEffect'
import { findFolder, jsonIn } from '../writing/findFolder'
import { changed, wishedChanges } from './wishes'

/**
 * answerChat fills this from a chat turn: `asked` is the request body, read here for its `focus`,
 * and `result` is the project's stored content, left unknown until madeEffect narrows it.
 */
type Asked = {
  text: string
  asked: JsonRecord
  names: Language
  project: Project | undefined
  result: unknown
}

const said = {
  en: {
    can: 'I am the scripted agent of this development server. I can make an effect another colour (“make it red”), bigger or smaller, faster or slower, and run a command (“run ls”).',
    noEffect:
      'There is no effect here yet that I could change. Make one first, then tell me what should be different.',
    nothing: 'I found nothing in this effect that I could change in that way.',
    // A count of 1 gives "one value", a count of 3 gives "3 values".
    changed: (name: string, count: number) =>
      `Done: ${count === 1 ? 'one value' : `${count} values`} of “${name}” changed, and it builds.`,
    // Exit code 0 alone counts as a plain success; null or undefined is told as "none".
    ran: (code: unknown) =>
      code === 0 ? 'The command has run.' : `The command ended with exit code ${code ?? 'none'}.`,
    refused: (why: string) => `The command did not run: ${why}.`,
  },
  zh: {
    can: '我是这个开发服务器的脚本代理。我可以给特效换颜色（“改成红色”）、放大缩小、加快放慢，也可以运行命令（“运行 ls”）。',
    noEffect: '这里还没有可以修改的特效。先制作一个，再告诉我要改什么。',
    nothing: '这个特效里没有可以这样修改的地方。',
    changed: (name: string, count: number) => `改好了：“${name}”改了 ${count} 处，并且可以正常播放。`,
    ran: (code: unknown) => (code === 0 ? '命令运行完了。' : `命令结束，退出码 ${code ?? '无'}。`),
    refused: (why: string) => `命令没有运行：${why}。`,
  },
}

export function answerChat({ text, asked, names, project, result }: Asked): Script {
  const words = said[names]
  return async hand => {
    // The pattern is bound to the start, so "please run ls" is no command. The `s` flag lets the
    // command go over several lines: "Run ls" gives "ls".
    const command = /^\s*(?:run|运行|执行)\s+(.+)$/is.exec(text)?.[1]
    if (command) {
      const cwd = project ? await projectFolder(hand, project) : focusOf(asked)
      // A command that ran and failed is still `ok` and is told with its exit code; `refused` is
      // for a tool that gave an error instead.
      const answer = await hand.tryTool('run_command', { command, cwd: cwd ?? '' })
      hand.say(answer.ok ? words.ran(answer.json.exitCode) : words.refused(answer.error))
      return
    }
    // What is quoted says which effect is meant, and may hold any word.
    const wish = text.replace(/“[^”]*”|「[^」]*」/g, '')
    // Whether anything is understood is known before any file is read.
    if (wishedChanges(wish, anyTemplate).length === 0) return hand.say(words.can)
    // The open effect wins over a named one. madeEffect gets the whole text, not `wish`, because
    // the title it looks for may stand in the quotes that were cut out.
    const folder = focusOf(asked) ?? (await madeEffect(hand, text, result))
    if (!folder) return hand.say(words.noEffect)
    const path = `${folder}/template.json`
    const before = (await hand.tool('read_file', { path })).text
    const template = jsonIn(before)
    // The same words are now held against the real template. An empty list here means that they
    // were understood but that this effect has no value they fit.
    const changes = wishedChanges(wish, template)
    if (changes.length === 0) return hand.say(words.nothing)
    // Each change is applied to the outcome of the one before, then the whole file is written anew
    // with two spaces of indent.
    await hand.tool('write_file', {
      path,
      content: `${JSON.stringify(changes.reduce(changed, template), null, 2)}\n`,
    })
    // The answer says that the effect builds, so this has to be awaited before it is said.
    await build(hand, folder)
    await hand.tryTool('render', { effect: folder })
    hand.say(words.changed(asString(template.name) || folder.split('/').at(-1)!, changes.length))
  }
}

/**
 * Holds one colour, one size and one time, so that an understood wish finds something to change. A
 * new kind of wish needs a value here too, or answerChat replies with `can`.
 */
const anyTemplate = {
  tokens: { ink: { value: '#FFFFFF' } },
  parts: { text: { styles: { size: 10 } }, enter: { styles: { seconds: 1 } } },
}

/**
 * "Effects/Glow" passes; "Effects/" and a folder of another parent give null, and the caller then
 * looks elsewhere.
 */
const focusOf = ({ focus }: JsonRecord): string | null =>
  (isRecord(focus) && /^Effects\/[^/]/.test(asString(focus.folder)) && asString(focus.folder)) || null

const projectFolder = (hand: Hand, { id, hub, name }: Project) => {
  const parent = hub === 'get' ? 'Plumcast' : 'Dabcast'
  return findFolder(hand, { parent, record: 'project.json', id, likely: `${parent}/${name}` })
}

/** The effect of the style that is meant: the one named, else the first that has one. */
async function madeEffect(hand: Hand, text: string, result: unknown): Promise<string | null> {
  const styles = asList(isRecord(result) ? result.styles : null).filter(isRecord)
  const made = styles.flatMap(({ title, effect }) => {
    const id = linkedEffect(effect)
    return id ? [{ id, title: asString(title) }] : []
  })
  // Longer titles come first, so "make Glow Big red" finds "Glow Big" and not "Glow". With no
  // title in the text, the default takes the first made effect; with none made, it stays
  // undefined.
  const [named = made[0]] = made
    .filter(({ title }) => text.toLowerCase().includes(title.toLowerCase()))
    .sort((one, other) => other.title.length - one.title.length)
  if (!named) return null
  return findFolder(hand, {
    parent: 'Effects',
    record: 'effect.json',
    id: named.id,
    likely: `Effects/${named.title}`,
  })
}
