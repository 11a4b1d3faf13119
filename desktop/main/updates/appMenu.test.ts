import { expect, test, vi } from 'vitest'
import type { OnlineUpdateStatus, SelfBuildState, UpdateCheckResult } from '../../bridge/updates'
import { createAppMenu } from './appMenu'
import { NOTHING_WAITS } from './selfBuild'

function menuOf(app: { status?: OnlineUpdateStatus; answer?: UpdateCheckResult; source?: SelfBuildState }) {
  const { status = { kind: 'idle' }, answer, source } = app
  const ask = vi.fn(async () => 0)
  const run = vi.fn(async () => {})
  const openDownload = vi.fn()
  const menu = createAppMenu({
    version: '2.0.0',
    updater: { status: () => status, checkNow: async () => answer!, install: async () => {} },
    source: source ? { status: () => source, check: async () => source, run } : null,
    lang: () => 'en',
    ask,
    openDownload,
  })
  return { item: menu.updateItem, ask, run, openDownload }
}

test.each<{ status: OnlineUpdateStatus; label: string; enabled: boolean }>([
  { status: { kind: 'idle' }, label: 'Check for Updates…', enabled: true },
  { status: { kind: 'failed', version: '2.1.0', message: '' }, label: 'Check for Updates…', enabled: true },
  { status: { kind: 'downloading', version: '2.1.0', percent: null }, label: 'Updating…', enabled: false },
  { status: { kind: 'downloading', version: '2.1.0', percent: 42 }, label: 'Updating… 42%', enabled: false },
  {
    status: { kind: 'ready', version: '2.1.0' },
    label: 'Restart to Update to Lumaquill 2.1',
    enabled: true,
  },
])('while $status.kind the item reads "$label"', ({ status, label, enabled }) => {
  const { choose, ...item } = menuOf({ status }).item()
  expect([item.label, choose !== undefined]).toEqual([label, enabled])
})

test('a version to install by hand is offered for download', async () => {
  const { item, ask, openDownload } = menuOf({
    answer: { kind: 'available', version: '2.1.0', canInstall: false },
  })
  const checked = item().choose!()
  expect(item().label).toBe('Checking for Updates…')
  await checked
  expect(ask).toHaveBeenCalledWith(
    expect.objectContaining({ message: 'Lumaquill 2.1 is available', buttons: ['Download', 'OK'] }),
  )
  expect(openDownload).toHaveBeenCalledWith('2.1.0')
})

test('a copy built from source tells what waits, eight changes at most', async () => {
  const changes = [...'abcdefghijkl']
  const server = { changes: ['a', 'deploy me'], unknown: false }
  const { item, ask, run } = menuOf({ source: { ...NOTHING_WAITS, notice: 'rebuild', changes, server } })
  await item().choose!()
  expect(ask).toHaveBeenCalledWith(
    expect.objectContaining({
      detail: ['a', 'deploy me', ...'bcdefg'].map(change => `· ${change}`).join('\n'),
      buttons: ['Deploy & rebuild', 'Cancel'],
    }),
  )
  expect(run).toHaveBeenCalledOnce()
})
