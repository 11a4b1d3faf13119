/*
 * Drives the agent's HTTP routes from both ends: the tests post chats as a member and also play
 * the computer that polls for tool calls and answers them. A post to a chat starts a run,
 * `/api/agent/next` hands out its tasks, and the answer posted to a task lets the turn go on to
 * its next tool or its end. Every test runs inside `withServer` and begins with `signedIn`,
 * because the member and the project must exist before anything is asked. The last test adds a
 * second poller, the member's own AI, whose rounds alternate with the tool calls.
 */
import { expect, test } from 'vitest'
import { asList, type JsonRecord } from '../../shared/narrow'
import { clientOf, type TestServer, withServer } from '../testServer'

type Client = ReturnType<typeof clientOf>
type Task = { id: string; run: string; tool: string; input: JsonRecord; turn: string }

/** A computer that answers the agent's tool calls from a table, until no run is left. */
async function work(
  client: Client,
  tools: Record<string, (input: JsonRecord) => JsonRecord>,
): Promise<Task[]> {
  const tasks: Task[] = []
  // Having no task is not the end: while a run is still listed the turn may yet ask for another
  // tool, so the loop polls again. It returns only when task and runs are both empty, which lets a
  // caller look at the finished messages straight away.
  for (;;) {
    const { json } = await client.get('/api/agent/next?platform=darwin')
    const task = json.task as Task | null
    if (task) {
      tasks.push(task)
      // A tool missing from the table still gets an answer, a failed one, since a call without an
      // answer would keep the turn waiting. One test relies on the wording of this error.
      const answer = tools[task.tool]?.(task.input) ?? { ok: false, error: 'no such tool' }
      await client.post(`/api/agent/tasks/${task.id}`, answer)
    } else if (asList(json.runs).length === 0) return tasks
  }
}

async function signedIn(server: TestServer, member = 'mei') {
  const client = clientOf(server)
  await client.signIn(member)
  await client.post('/api/projects', { id: 'p_a', hub: 'get', name: 'A', folder: '' })
  return client
}
const chat = '/api/projects/p_a/chat'
/**
 * Asks the server anew at each call, so a test sees the state after its last step and not an older
 * copy.
 */
const messagesOf = async (client: Client) => (await client.get(chat)).json.messages as JsonRecord[]

test('a chat runs a command on the member’s computer, and can be taken back', () =>
  withServer(async server => {
    const client = await signedIn(server)
    const started = await client.post(chat, { text: 'run ls -l', names: 'en', agent: 1 })
    expect(started.status).toBe(200)
    const { id, run } = started.json.message as { id: number; run: string }
    expect(id).toBeGreaterThan(1.7e12) // computers keep folders under these numbers for ever
    // The first turn has had no tool answer yet, so it still runs and a second question in the
    // same chat is refused.
    expect(await client.post(chat, { text: 'and?', names: 'en' })).toMatchObject({
      status: 409,
      json: { code: 'chat-running' },
    })
    const [asked] = await messagesOf(client)
    // While the turn runs, the question itself carries the status and, under `live`, the run to
    // follow.
    expect(asked).toMatchObject({ id, role: 'user', status: 'running', live: { run } })

    const tasks = await work(client, {
      read_file: () => ({ ok: true, text: '{"id": "p_a"}' }),
      run_command: () => ({
        ok: true,
        json: { exitCode: 0, seconds: 0.1, output: 'x', cwd: 'Plumcast/A' },
        changes: [{ path: 'Plumcast/A/x', change: 'created' }],
      }),
    })
    // The last task is the command; the file was read before it. Its `turn` is built from the
    // message's id, and the undo below names the same turn.
    expect(tasks.at(-1)).toMatchObject({
      tool: 'run_command',
      turn: `chat:${id}`,
      input: { command: 'ls -l', cwd: 'Plumcast/A' },
    })
    const [, answer] = await messagesOf(client)
    expect(answer).toMatchObject({
      role: 'ai',
      text: 'The command has run.',
      agent: { canUndo: true, commands: ['ls -l'] },
    })
    const events = (await client.get(`/api/runs/${run}`)).json.events as { kind: string; text: string }[]
    // Each of the two tool calls leaves three events: a step as it begins, then a step and an
    // agentTool as it ends. With the closing message that makes seven.
    expect(events.map(({ kind }) => kind)).toEqual([
      'step',
      'step',
      'agentTool',
      'step',
      'step',
      'agentTool',
      'message',
    ])
    expect(JSON.parse(events.at(-2)!.text)).toMatchObject({
      tool: 'run_command',
      exitCode: 0,
      cwd: 'Plumcast/A',
    })

    const path = `${chat}/${answer!.id}`
    // Undo only names the turn to restore. The message keeps `restore` until the computer reports
    // that it is done, and that report may come twice without an error.
    expect((await client.post(`${path}/undo`)).json).toEqual({ restore: { turn: `chat:${id}` } })
    expect((await messagesOf(client))[1]).toMatchObject({ undone: true, agent: { restore: true } })
    expect([await client.post(`${path}/restored`), await client.post(`${path}/restored`)]).toMatchObject([
      { status: 200 },
      { status: 200 },
    ])
    expect((await messagesOf(client))[1]!.agent).not.toHaveProperty('restore')
    // Once restored, the turn has nothing left to take back, so another undo is a conflict.
    expect((await client.post(`${path}/undo`)).status).toBe(409)
  }))

test('an effect is given another colour, in the chat that is about it', () =>
  withServer(async server => {
    const client = await signedIn(server)
    // Holds exactly the two values that the request touches: the colour, and the size, which goes
    // from 100 to 120. Hence the "2 values" in the answer.
    const template = {
      name: 'Title',
      tokens: { ink: { value: '#FFFFFF' } },
      parts: { text: { styles: { size: 100 } } },
    }
    const body = { text: 'Make it red and bigger', names: 'en', focus: { folder: 'Effects/Title' } }
    await client.post('/api/packs/0123456789/chat', body)
    // Filled by the write_file answer below, so the test compares what the agent really sent to
    // the computer.
    let written: JsonRecord = {}
    await work(client, {
      read_file: () => ({ ok: true, text: JSON.stringify(template) }),
      write_file: ({ content }) => {
        written = JSON.parse(String(content))
        return { ok: true, changes: [{ path: 'Effects/Title/template.json', change: 'modified' }] }
      },
      build: () => ({ ok: true, json: { ok: true } }),
      render: () => ({
        ok: true,
        json: { times: [] },
        images: [{ type: 'image/png', data: 'iQ==', label: 'x' }],
      }),
    })
    expect(written).toMatchObject({
      tokens: { ink: { value: '#E5322D' } },
      parts: { text: { styles: { size: 120 } } },
    })
    const { messages } = (await client.get('/api/packs/0123456789/chat')).json
    const answer = asList(messages).at(-1) as { text: string; agent: { run: string } }
    expect(answer.text).toBe('Done: 2 values of “Title” changed, and it builds.')
    const picture = await client.raw(`/api/agent/${answer.agent.run}/images/1`)
    expect([picture.status, picture.headers.get('content-type')]).toEqual([200, 'image/png'])

    // Another member asks for the same run and the same pack: the run is not found and the chat is
    // empty, so both belong to the member who began them.
    const other = clientOf(server, 'other')
    await other.signIn('ada')
    expect((await other.get(`/api/agent/${answer.agent.run}`)).status).toBe(404)
    expect((await other.get('/api/packs/0123456789/chat')).json.messages).toEqual([])
  }))

test('a tool call that never reached the computer is handed out again', () =>
  withServer(async server => {
    const client = await signedIn(server)
    await client.post(chat, { text: 'run ls', names: 'en' })
    // `have` names the task that the computer already holds. Left empty, it says that nothing
    // arrived, and the same task comes again under the same id.
    const taken = async (have: string) => (await client.get(`/api/agent/next?have=${have}`)).json.task as Task
    const lost = await taken('')
    expect((await taken('')).id).toBe(lost.id)
    // Not awaited here: the next task exists only after the answer posted below, so awaiting this
    // poll first would block the test.
    const next = taken(lost.id)
    await client.post(`/api/agent/tasks/${lost.id}`, { ok: true, text: '{"id": "p_a"}' })
    expect((await next).tool).toBe('run_command')
  }))

test('a stopped turn drops its tools at once, costs nothing, and can be tried again', () =>
  withServer(async server => {
    const client = await signedIn(server)
    const { message } = (await client.post(chat, { text: 'run sleep 9', names: 'en' })).json as {
      message: { id: number; run: string }
    }
    const first = (await client.get('/api/agent/next')).json
    expect(first.runs).toEqual([{ run: message.run }])
    const found = { ok: true, text: '{"id": "p_a"}' }
    await client.post(`/api/agent/tasks/${(first.task as Task).id}`, found)
    const command = (await client.get('/api/agent/next')).json.task as Task
    expect(command.tool).toBe('run_command')
    // This poll is left open while the stop goes out. It has to come back with neither task nor
    // run, although the command was handed out and never answered.
    const waiting = client.get('/api/agent/next')
    await client.post(`${chat}/${message.id}/stop`)
    expect((await waiting).json).toEqual({ task: null, runs: [] })
    // The computer may finish a command after the stop; its late answer is accepted, and the turn
    // stays failed.
    expect((await client.post(`/api/agent/tasks/${command.id}`, { ok: true })).status).toBe(200)
    expect(await messagesOf(client)).toMatchObject([
      // What the command changed until then can be taken back.
      { id: message.id, status: 'failed', endReason: 'stopped', agent: { canUndo: true } },
    ])
    expect((await client.get('/api/credits')).json.balance).toBe(540)

    await client.post(`${chat}/${message.id}/retry`)
    // With an empty table every tool fails, yet the turn ends as done and tells the reason in its
    // answer. The stopped run stays listed under `tries`.
    await work(client, {})
    const [asked, answer] = await messagesOf(client)
    expect(asked).toMatchObject({ status: 'done', agent: { tries: [message.run] } })
    expect(answer!.text).toBe('The command did not run: no such tool.')
  }))

test('a make needs a known style, runs beside the chat, and tells how it failed', () =>
  withServer(async server => {
    const client = await signedIn(server)
    const result = { styles: [{ id: 'S1', kind: 'flower', title: 'Yellow title' }] }
    // The styles that a make may name come from the project's result, so it has to be stored
    // first. S1 is in it, S9 is not.
    await client.send('PUT', '/api/projects/p_a/result', { result, choices: null })
    const make = (style: string) =>
      client.post(chat, {
        text: 'Yellow title',
        preset: 'make-effect',
        style,
        names: 'en',
        task: 'LQ-ABC234',
        part: 1,
        video: { width: 100, height: 100, fps: 25, duration: 4 },
        spans: [],
      })
    expect((await make('S9')).json.code).toBe('no-style')
    const { message } = (await make('S1')).json as { message: { id: number; run: string } }
    expect((await client.get(`/api/agent/${message.run}`)).json).toEqual({ status: 'running', phase: 'look' })
    // The list holds one entry, so the refused make left none. Its `id` is the run, while `taskId`
    // is the `task` that was posted.
    expect((await client.get('/api/tasks')).json.tasks).toMatchObject([
      {
        id: message.run,
        kind: 'make',
        state: 'running',
        title: 'Yellow title',
        taskId: 'LQ-ABC234',
        part: 1,
      },
    ])
    await work(client, { read_file: () => ({ ok: false, error: 'nothing there' }) })
    expect((await client.get(`/api/agent/${message.run}`)).json).toMatchObject({
      status: 'failed',
      code: 'no-video',
    })
    // A make leaves no message in the project's chat, even when it fails.
    expect(await messagesOf(client)).toEqual([])
    expect((await client.get('/api/credits')).json.balance).toBe(540)
  }))

test('the own AI of a member answers in rounds, and its end is the end of the turn', () =>
  withServer(async server => {
    const client = await signedIn(server, 'ada')
    /** Up to the moment in which the AI waits for a tool. */
    async function begin() {
      await client.send('PUT', '/api/local-ai', { on: true })
      await client.post(chat, { text: 'What is there?', names: 'en' })
      const [job] = asList((await client.get('/api/local-ai/next?have=')).json.jobs) as JsonRecord[]
      expect(job).toMatchObject({ first: true, results: [] })
      // The id c1 must come back with the tool's result in the next round; that is how the AI
      // matches an answer to its call.
      const call = { type: 'tool_use', id: 'c1', name: 'list_files', input: {} }
      await client.post(`/api/local-ai/jobs/${job!.id}/done`, { response: { content: [call] } })
      return { session: job!.session, task: (await client.get('/api/agent/next')).json.task as Task }
    }
    const last = async () => (await messagesOf(client)).at(-1)

    const { session, task } = await begin()
    // Begun before the tool is answered, because that answer is what brings about the next round.
    const next = client.get(`/api/local-ai/next?have=${session}`)
    await client.post(`/api/agent/tasks/${task.id}`, { ok: true, text: 'Effects/' })
    const [round] = asList((await next).json.jobs) as JsonRecord[]
    expect(round!.results).toEqual([
      { id: 'c1', isError: false, content: [{ type: 'text', text: 'Effects/' }] },
    ])
    // A response with text and no tool call ends the turn. The end may show a little after the
    // post returns, so the message is polled for.
    const said = { type: 'text', text: 'Effects.' }
    await client.post(`/api/local-ai/jobs/${round!.id}/done`, { response: { content: [said] } })
    await expect.poll(last).toMatchObject({ role: 'ai', status: 'done' })

    const lost = await begin()
    await client.post(`/api/agent/tasks/${lost.task.id}`, { ok: true, text: '' })
    await client.get('/api/local-ai/next?have=other') // the application was started anew
    await expect.poll(last).toMatchObject({ status: 'failed', endReason: 'lost' })

    // Switching the own AI off in the middle of a turn fails that turn as stopped, whereas a poll
    // with another session fails it as lost.
    await begin()
    await client.send('PUT', '/api/local-ai', { on: false })
    await expect.poll(last).toMatchObject({ status: 'failed', errorCode: 'stopped' })
  }))
