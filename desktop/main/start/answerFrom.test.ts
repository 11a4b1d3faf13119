/*
 * Asks through the bridge and through the ry scheme while the core is still an unresolved promise,
 * and checks that both answers arrive once it resolves.
 */
import { expect, test } from 'vitest'
import type { RyHandler } from '../../shell/shell'
import { answerFrom, type Core } from './answerFrom'

test('what the page asks before the core has loaded is answered once it has', async () => {
  const answers = new Map<string, (page: string, ...args: unknown[]) => unknown>()
  let serveRy: RyHandler | undefined
  let loaded = (_core: Core) => {}
  const core = new Promise<Core>(resolve => {
    loaded = resolve
  })
  answerFrom(
    {
      bridge: { answer: (name, handler) => void answers.set(name, handler as never), push: () => {} },
      scheme: {
        serve(handler) {
          serveRy = handler
        },
      },
    },
    core,
  )
  // Both requests go out before loaded runs, so a handler that needed the core at once would have
  // nothing to answer with.
  const early = Promise.all([answers.get('showFile')!('page-1', '/a'), serveRy!({} as never)])
  loaded({
    handlers: { showFile: (page: string, path: unknown) => `${page} ${path}` } as never,
    serveRy: () => ({ status: 200, headers: {}, body: 'a font' }),
  })
  expect(await early).toEqual(['page-1 /a', { status: 200, headers: {}, body: 'a font' }])
})
