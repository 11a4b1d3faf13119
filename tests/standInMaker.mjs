// Claude Code as it makes an effect in the developers' workspace: the same arguments, the same lines. A plan in its words
// tells what to do: plan:[{"run": …} | {"write": …, "text": …} | {"say": …} | {"hang": …}, …]. Without one it writes a badge.

import { execFileSync } from 'node:child_process'
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { text as allOf } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'

const args = process.argv.slice(2)
const optionOf = name => (args.includes(name) ? args[args.indexOf(name) + 1] : undefined)
const print = line => process.stdout.write(`${JSON.stringify(line)}\n`)
let count = 0
const say = content =>
  print({
    type: 'assistant',
    message: { id: `msg_${process.pid}_${++count}`, model: 'stand-in', content, usage: { input_tokens: 9 } },
  })

const input = await allOf(process.stdin)
/**
 * With an empty stdin the words are taken from the second argument; otherwise from the last
 * content block of the JSON message.
 */
const words = input ? JSON.parse(input).message.content.at(-1).text : args[1]
/**
 * The sessions file in the working directory holds one id per line. It outlives the process, which
 * is how a later run can resume a talk; an id that is not in it ends the run before anything is
 * recorded.
 */
const known = existsSync('sessions') ? readFileSync('sessions', 'utf8').split('\n') : []
const resumed = optionOf('--resume')
if (resumed && !known.includes(resumed)) {
  process.stderr.write(`No conversation found with session ID: ${resumed}`)
  process.exit(1)
}
const session = resumed ?? `talk-${process.pid}`
if (!resumed) appendFileSync('sessions', `${session}\n`)
// Written before the file is read back below, so that a new session finds its own first words
// there.
appendFileSync('words.jsonl', `${JSON.stringify({ session, words, args })}\n`)
print({ type: 'system', subtype: 'init', session_id: session, model: 'stand-in' })

/**
 * The plan for a folder without a given plan: three files, a compare run and a closing answer. The
 * command gets the last two parts of the path in single quotes for sh, so a folder ending in
 * sale/it's is passed as 'sale/it'\''s'.
 */
const badge = hub => [
  {
    write: `${hub}/template.json`,
    text: JSON.stringify({
      name: 'Badge',
      summary: 'A round badge',
      canvas: { width: 320, height: 180, fps: 15 },
      tokens: { fill: { name: 'Fill', value: '#E5322D' } },
      parts: { badge: { name: 'Badge', styles: { background: '$fill' } } },
      properties: { background: { name: 'Fill' } },
      effects: [{ class: 'badge', name: 'Badge', kind: 'flower', parts: ['badge'] }],
    }),
  },
  {
    write: `${hub}/content.json`,
    text: JSON.stringify({
      cues: [{ id: 'badge_1', class: 'badge', start: 0.4, end: 1.6, lines: [{ text: 'SALE' }] }],
    }),
  },
  {
    write: `${hub}/src/Effect.tsx`,
    text: `import { type Cue, part } from './spec'
export const Effect = ({ cue }: { cue: Cue }) => (
  <div style={{ position: 'absolute', left: 40, top: 40, width: 200, height: 80, background: part('badge')('background') as string }}>{cue.id}</div>
)
`,
  },
  {
    run: `node apps/reelyard/engine/sceneforge.mjs compare '${hub.split('/').slice(-2).join('/').replaceAll("'", "'\\''")}'`,
  },
  {
    say: 'Done.\n{"tags": ["标题"], "tagsEn": ["title"], "names": {"zh": "徽章", "en": "Badge"}, "kind": "flower"}',
  },
]

const talk = readFileSync('words.jsonl', 'utf8')
  .trim()
  .split('\n')
  .map(line => JSON.parse(line))
/**
 * The first entry of this session, not the newest: a resumed talk still finds the folder that was
 * named when it began.
 */
const begin = talk.find(said => said.session === session).words
/**
 * The folder is matched with its quotes and escapes and parsed as a JSON string. Without a match
 * 'null' becomes null, and the plan below just says "Done."
 */
const hub = JSON.parse(/in the folder ("([^"\\]|\\.)+")/.exec(begin)?.[1] ?? 'null')
const plan = JSON.parse(
  /plan:(\[.*\])/s.exec(words)?.[1] ?? (hub ? JSON.stringify(badge(hub)) : '[{"say": "Done."}]'),
)
let answer = ''
for (const step of plan) {
  const id = `toolu_${++count}`
  if (step.say) {
    // The last words said are also the result in the closing line.
    answer = step.say
    say([{ type: 'text', text: step.say }])
  } else if (step.hang) {
    if (step.hang === 'tool') say([{ type: 'tool_use', id, name: 'Bash', input: { command: 'sleep 999' } }])
    // An hour stands for a run that does not end by itself; with "tool" it has first announced a
    // call that gets no result.
    await wait(3600_000)
  } else {
    const use = step.run
      ? { name: 'Bash', input: { command: step.run } }
      : { name: 'Write', input: { file_path: step.write } }
    say([{ type: 'tool_use', id, ...use }])
    let result = { content: '' }
    try {
      // A command that ends with another code than 0 throws here. The plan goes on all the same:
      // code 1 with the output "x" is reported as "Exit code 1", then "x", marked as an error.
      if (step.run) result.content = execFileSync('sh', ['-c', step.run], { encoding: 'utf8', stdio: 'pipe' })
      else writeFileSync(step.write, step.text)
    } catch ({ status, stdout }) {
      result = { content: `Exit code ${status}\n${stdout}`, is_error: true }
    }
    print({ type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: id, ...result }] } })
    await wait(Number(process.env.STAND_IN_REST_MS ?? 0)) // to look at it while it works
  }
}
print({ type: 'result', is_error: false, result: answer, session_id: session })
