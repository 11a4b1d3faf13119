// Dabcast: chooses effects for the spoken lines of a video, from what each line says.

import { setTimeout as wait } from 'node:timers/promises'
import { effectLink } from '../shared/effectFormat'
import { asList, isNumber, isRecord, type JsonRecord } from '../shared/narrow'
import type { ResultLine } from '../shared/server/finder'
import type { Language } from '../shared/vocabulary'
import { bestChoice, type Choice, type Library } from './library'
import type { MemberEffects } from './memberEffects'
import { type Projects, projectPrices } from './projects'
import { badRequest } from './refusal'
import type { Routes } from './routes'
import type { Settings } from './settings'
import { keyWord, saidIn, WEAK, whyOf } from './spokenLine'
import { languageOf, taskIdOf, type Works } from './work'

type DabcastParts = {
  projects: Projects
  works: Works
  library: Library
  memberEffects: MemberEffects
  settings: Settings
}

export function dabcastRoutes({ projects, works, library, memberEffects, settings }: DabcastParts): Routes {
  // Effects of the library come with the member's own in front. An own effect whose link the
  // library already has is left out, so that each link is offered from one source. Folders
  // starting with "web:" are no choice here.
  const choicesFor = (member: string): Choice[] => {
    const shared = library
      .entries()
      .filter(({ folder }) => !folder.startsWith('web:'))
      .flatMap(({ folder, classes }) =>
        Object.entries(classes).map(([cls, { title, kind, tags, effect }]) => ({
          element: `${folder}#${cls}`,
          title,
          kind,
          tags,
          hasEffect: effect !== undefined,
          isWide: effect && effect.width > effect.height,
        })),
      )
    const known = new Set(shared.map(({ element }) => element))
    const own = memberEffects.of(member).map(({ id, cls, name, kind, tags }) => ({
      element: effectLink(id, cls),
      title: name,
      kind: kind || ('other' as const),
      tags,
      hasEffect: true,
    }))
    return [...own.filter(({ element }) => !known.has(element)), ...shared]
  }

  return {
    member: {
      'POST /api/projects/:id/analyze': async call => {
        const project = projects.own(call)
        const body = await call.json()
        // Malformed lines are dropped silently; the request is refused only when none is left.
        const lines = asList(body.lines).filter(isLine)
        if (lines.length === 0) throw badRequest()
        const names = languageOf(body.names)
        const facts = {
          kind: 'add',
          project,
          taskId: taskIdOf(body),
          names,
          hold: projectPrices.add,
        } as const
        // Started before the project is marked as running: if this throws, the project keeps the
        // state it had.
        const work = works.start(call, facts)
        projects.change(project, { status: 'running', error: null, endReason: null, errorCode: undefined })

        // Not awaited, so the request is answered at once and the result reaches the member
        // through the project.
        const choose = async () => {
          // With workMs at 1000 this takes 1500 ms. Stopping the work aborts the signal, which
          // makes the wait throw and skips everything below it.
          await wait(settings.workMs * 1.5, undefined, { signal: work.signal })
          const result = chosen(lines, choicesFor(call.member.id), {
            language: languageOf(body.language),
            names,
            isWide: isRecord(body.local) && Number(body.local.width) > Number(body.local.height),
          })
          // The final price is the amount that was held, so a finished run costs what was set
          // aside for it.
          work.done(projectPrices.add)
          projects.keepContent(project, { result, choices: null }, { status: 'done' })
        }
        choose().catch(error => {
          // Whoever stopped it has already said so in the project.
          if (work.signal.aborted) return
          // Both are needed: this ends the piece of work, and endRun takes the project out of its
          // running state.
          work.fail('server')
          projects.endRun(project, 'error', '服务器出错了。')
          console.error(error)
        })
      },
    },
  }
}

const isLine = (line: unknown): line is ResultLine & JsonRecord =>
  isRecord(line) &&
  [line.id, line.text].every(text => typeof text === 'string') &&
  [line.start, line.end].every(isNumber)

/**
 * Goes through the lines in order, because whether a line gets an effect depends on the line
 * before. Lines without one are missing from `flowers`.
 */
export function chosen(
  lines: ResultLine[],
  choices: Choice[],
  { language, names, isWide }: { language: Language; names: Language; isWide: boolean },
) {
  const videoTags = moodOf(lines)
  const flowers: Record<string, { element: string; needs: string[]; why: string }> = {}
  let plainLines = 0
  let follows = false
  for (const line of lines) {
    let wishes = saidIn(line.text)
    // Counts only lines without a wish of their own, since the counter is not touched otherwise.
    // The fifth, tenth and so on of them get a key word, so long plain stretches are not left
    // bare.
    if (wishes.length === 0 && ++plainLines % 5 === 0) wishes = keyWord(line.text)
    // Right after a line with an effect, weak wishes do not count. If three lines in a row have
    // only a weak wish that some effect fits, the first and third get one and the second stays
    // plain. The first wish with a fitting choice wins.
    const found = wishes
      .filter(({ about }) => !follows || !WEAK.includes(about))
      .map(said => ({ said, choice: bestChoice(choices, said, isWide) }))
      .find(({ choice }) => choice !== undefined)
    follows = found !== undefined
    if (!found?.choice) continue
    const { said, choice } = found
    flowers[line.id] = { element: choice.element, needs: said.needs, why: whyOf(said, choice.title, names) }
  }
  // One effect serves all regular captions of the video, or null when nothing fits.
  const regular =
    bestChoice(choices, { kinds: ['regular'], needs: ['常规字幕', ...videoTags] }, isWide)?.element ?? null
  return { kind: 'add', language, lines, regular, videoTags, flowers }
}

function moodOf(lines: ResultLine[]): string[] {
  const text = lines.map(line => line.text).join(' ')
  // The part of the lines that match, from 0 to 1. Limits are strict: 3 lines of 20 with an
  // exclamation mark are 0.15 and not enough, 4 are.
  const share = (pattern: RegExp) => lines.filter(line => pattern.test(line.text)).length / lines.length
  // The order is a ranking, as only the first three that fit are kept. If all five fit, the last
  // two are dropped.
  const moods: [string, boolean][] = [
    ['活泼', share(/[!！]/) > 0.15 || /哈哈|haha|\bwow\b/i.test(text)],
    ['促销', /\b(sale|discount|% off)\b|优惠|打折|下单/i.test(text)],
    ['科技', /\b(AI|app|phone|software|computer|code)\b|人工智能|手机|软件|电脑/i.test(text)],
    ['商务', share(/\d/) > 0.4],
    ['访谈', share(/[?？]/) > 0.25],
  ]
  const fitting = moods.filter(([, fits]) => fits).map(([mood]) => mood)
  // Gives two to four tags: the first is fixed, and the fallback stands in when no mood fits.
  return ['口播', ...(fitting.length > 0 ? fitting.slice(0, 3) : ['简约'])]
}
