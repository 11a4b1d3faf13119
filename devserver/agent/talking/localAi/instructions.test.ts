/*
 * Holds the AI's instructions to the code behind them: every export of the film framework must
 * occur in the chat text, and every tool told of must get as far as looking up the workspace.
 */
import { expect, test } from 'vitest'
import { createHands } from '../../../../desktop/main/agent/hands'
import * as framework from '../../../../film/remotion'
import { chatInstructions, makeInstructions } from './instructions'
import { toolsFor } from './tools'

test('the AI is told of everything that effects may use, and of no tool that is not there', async () => {
  for (const name of Object.keys(framework)) expect(chatInstructions()).toContain(name)
  // Without a workspace each tool is looked up, and none does anything.
  const noWorkspace = () => {
    throw new Error('no workspace')
  }
  const hands = createHands(noWorkspace, {} as never)
  for (const { name } of toolsFor({ runCommands: true })) {
    const { error } = await hands.run({ id: '1', run: 'a', tool: name, input: {}, turn: 'chat:1' })
    expect(error).toBe('no workspace')
  }
  // Only lower-case words alone between backquotes count as tool names, so quoted code is passed
  // over.
  const named = [...makeInstructions().matchAll(/`([a-z_]+)`/g)].map(([, name]) => name)
  const known = toolsFor({}).map(({ name }) => name)
  expect(named.filter(name => !['drawn', 'finish', ...known].includes(name!))).toEqual([])
})
