#!/usr/bin/env node
// Takes the place of Claude Code in tests: it reads the same arguments and prints the same lines. What it does is told
// by a plan in the words it gets: plan:[{"say": …} | {"tool": …, "input": …, "raw"?: …} | {"cut": …} | {"die": …}, …]

import { readFileSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { text as readAll } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'

const args = process.argv.slice(2)
const optionOf = name => (args.includes(name) ? args[args.indexOf(name) + 1] : undefined)
const config = optionOf('--mcp-config')
const mcp = config && JSON.parse(readFileSync(config, 'utf8')).mcpServers.lq.url
const print = line => process.stdout.write(`${JSON.stringify(line)}\n`)
const event = event => print({ type: 'stream_event', event })
let count = 0

function message(blocks, reason) {
  const id = `msg_${++count}`
  event({ type: 'message_start', message: { id, model: 'stand-in', usage: { input_tokens: 3 } } })
  for (const [index, { start, deltas }] of blocks.entries()) {
    event({ type: 'content_block_start', index, content_block: start })
    for (const delta of deltas) event({ type: 'content_block_delta', index, delta })
    event({ type: 'content_block_stop', index })
  }
  event({ type: 'message_delta', delta: { stop_reason: reason }, usage: { output_tokens: 5 } })
  event({ type: 'message_stop' })
}

const words = text => ({
  start: { type: 'text', text: '' },
  deltas: text.split(/(?<= )/).map(piece => ({ type: 'text_delta', text: piece })),
})

/** A round badge with the first measured colour, wherever the draft says that the words are. */
const making = (effect, project, spans) => [
  { tool: 'study', input: { effect, project, spans, names: 'en' } },
  {
    tool: 'write_file',
    input: {
      path: `${effect}/src/Effect.tsx`,
      content: `import type { Cue } from './spec'
export const Effect = ({ cue }: { cue: Cue }) => (
  <div style={{ position: 'absolute', left: 40, top: 40, width: 200, height: 80, background: '#E5322D' }}>{cue.id}</div>
)
`,
    },
  },
  {
    tool: 'finish',
    input: { tags: ['标题'], tagsEn: ['title'], names: { zh: '徽章', en: 'Badge' }, kind: 'flower' },
  },
  { say: 'Done.' },
]

async function callTool(id, name, input) {
  const answer = await fetch(mcp, {
    method: 'POST',
    body: JSON.stringify({
      jsonrpc: '2.0',
      id,
      method: 'tools/call',
      params: { name, arguments: input, _meta: { 'claudecode/toolUseId': id } },
    }),
  })
  const { result } = await answer.json()
  const text = result.content.map(block => block.text ?? `(${block.mimeType})`).join('|')
  return `${result.isError ? 'failed: ' : ''}${text}`
}

// Asked about the files of a folder, it prints nothing but its answer.
if (optionOf('--output-format') === 'json') {
  const asked = await readAll(process.stdin)
  const { name } = JSON.parse(readFileSync('template.json', 'utf8'))
  const tags = asked.includes('tagsEn') ? ['标题', '弹跳'] : []
  const answer = { tags, tagsEn: ['title', 'bounce'], names: { zh: `${name}特效` }, kind: 'flower' }
  print({
    type: 'result',
    is_error: false,
    result: `What I see: ${JSON.stringify(answer)}`,
    modelUsage: { 'stand-in': { inputTokens: 3, outputTokens: 5 } },
  })
  process.exit()
}

// Without tools of ours it works by itself, in a folder of its own.
if (args.includes('--safe-mode')) {
  await import('./standInMaker.mjs')
  process.exit()
}

for await (const line of createInterface({ input: process.stdin })) {
  const text = JSON.parse(line)
    .message.content.map(block => block.text ?? '(picture)')
    .join('\n')
  const effect = /^Make the effect .* in "(.+)", which/m.exec(text)?.[1]
  const project = /^Make the effect .* of the project "(.+?)" in/m.exec(text)?.[1]
  const plan = effect
    ? making(effect, project, JSON.parse(/in seconds: (\[.*\])/.exec(text)[1]))
    : JSON.parse(/^\[.*\]/s.exec(text.split('plan:').at(-1))?.[0] ?? '[{"say":"Hello."}]')
  let heard = ''
  while (plan.length > 0) {
    const step = plan.shift()
    if (step.die) {
      process.stderr.write(step.die)
      await wait(50)
      process.exit(3)
    }
    if (step.cut) message([words(step.cut)], 'max_tokens')
    else if (step.say) message([words(step.say.replace('{heard}', heard))], 'end_turn')
    else {
      // All that follow one another are called in one message.
      const calls = [step]
      while (plan[0]?.tool) calls.push(plan.shift())
      const named = calls.map((call, index) => ({ ...call, id: `toolu_${count}_${index}` }))
      message(
        named.map(({ id, tool, input = {}, raw }) => ({
          start: { type: 'tool_use', id, name: `mcp__lq__${tool}`, input: {}, caller: { type: 'direct' } },
          deltas: [{ type: 'input_json_delta', partial_json: raw ?? JSON.stringify(input) }],
        })),
        'tool_use',
      )
      heard = (await Promise.all(named.map(({ id, tool, input }) => callTool(id, tool, input)))).join(' / ')
    }
  }
  // It tells the end of a turn a moment after the last message.
  await wait(30)
  print({ type: 'result', is_error: false, result: '' })
}
