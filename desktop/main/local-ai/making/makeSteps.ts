// Tells from Claude Code's commands how far the making of an effect is.

import { asString, isRecord, type JsonRecord } from '../../../../shared/narrow'
import type { MakeStep } from '../../agent/makeProgress'
import { contentOf, lineOf } from '../claudeLines'

const DRAWS = /sceneforge\.mjs\s+(compare|fit|still|preview)(?![\w-])/
const HELP = /(^|\s)--help(\s|$)/

export function createMakeSteps(isWritten: () => boolean, { studied }: { studied: boolean }) {
  const commands = new Map<string, string>()
  let step: MakeStep = isWritten() ? 'refine' : studied ? 'write' : 'look'

  return {
    step: () => step,
    /** True when the effect was drawn, so that it can be shown. */
    line(line: JsonRecord): boolean {
      let isDrawn = false
      for (const block of contentOf(line)) {
        const { type, id, input, tool_use_id, is_error } = block
        if (type === 'tool_use' && isRecord(input) && typeof input.command === 'string') {
          commands.set(asString(id), input.command)
        }
        if (type !== 'tool_result') continue
        const command = commands.get(asString(tool_use_id))
        commands.delete(asString(tool_use_id))
        if (command === undefined || is_error === true || HELP.test(command)) continue
        if (DRAWS.test(command) && isWritten()) {
          step = 'refine'
          isDrawn = true
        } else if (step === 'look' && /\bstudy\b/.test(command)) step = 'write'
      }
      return isDrawn
    },
  }
}

/** The answer ends with keywords for the library, which are not for people to read. */
export function withoutKeywords(text: string): string {
  if (!text.startsWith('{"type":"assistant"') || !text.includes('\\"tags\\"')) return text
  const line = lineOf(text)
  if (!line || !isRecord(line.message)) return text
  const content = contentOf(line).map(block =>
    block.type === 'text'
      ? { ...block, text: asString(block.text).replace(/\s*\{\s*"tags".*\}\s*$/s, '') }
      : block,
  )
  return JSON.stringify({ ...line, message: { ...line.message, content } })
}
