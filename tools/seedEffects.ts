// Fills the shared collection ("Explore") of a running development server with the effects of devserver/effects:
//   npx tsx tools/seedEffects.ts [server address]
// An admin's upload sends them, as the application does it. What the collection has already is left alone.

import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { setPriority, tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { createServerClient } from '../desktop/main/account/serverClient'
import { createServerTransport } from '../desktop/main/account/serverTransport'
import type { CallServer } from '../desktop/main/base/serverCall'
import { createEffects, type Effects } from '../desktop/main/effects/createEffects'
import { stagePack } from '../desktop/main/effects/packs/packs'
import { asList, asString, isRecord, messageOf } from '../shared/narrow'
import { repoDir } from './build'
import { placeDemoEffects } from './demoEffects'
import { startOffscreenPages } from './offscreenPages'

/**
 * Compares every wanted effect with the hashes the server lists and uploads what is absent; tell
 * hears of finished uploads only. The first failed upload throws, but those before it stay on the
 * server, so a repeated run passes over them.
 */
export async function seedEffects(
  server: string,
  tell: (name: string) => void,
  wanted = (_name: string) => true,
) {
  const workDir = mkdtempSync(join(tmpdir(), 'lumaquill-effects-'))
  const clear = () => rmSync(workDir, { recursive: true, force: true, maxRetries: 5 })
  // The signal handlers below call process.exit, which skips the finally block, so this listener
  // removes the folder then. The removal is synchronous because an exit listener cannot wait for
  // promises.
  process.on('exit', clear)
  const root = join(workDir, 'library')
  placeDemoEffects(root)
  const client = await adminClient(server)
  let effects: Effects | null = null
  // The pages need effects to answer requests, and createEffects needs the pages. The callback
  // breaks this circle by reading the variable at request time, so no page may ask for anything
  // before the assignment below.
  const pages = await startOffscreenPages(request => effects!.galleryResponse(request))
  try {
    effects = createEffects({
      appDir: repoDir,
      userDataDir: workDir,
      shell: {
        openOffscreen: pages.openOffscreen,
        folder: () => workDir,
        files: { trash: async () => {}, open: async () => false },
      },
      projects: {
        projectsRoot: () => root,
        rootReady: () => existsSync(root),
        folderOf: () => null,
        onEffectsChange: () => {},
      },
      server: client,
      member: () => null,
      onEffectsChanged: () => {},
    })
    const callServer: CallServer = client.callServer
    const { json } = await callServer('GET', '/api/effects')
    const shared = new Set(asList(json.effects).map(effect => isRecord(effect) && asString(effect.hash)))
    for (const { id, name, dir } of effects.scan()) {
      if (!wanted(name)) continue
      // The build comes before staging, whose result is looked up among the server's hashes: a
      // known name with a new hash is uploaded again.
      await effects.ensureBuilt(dir)
      if (shared.has(stagePack(dir, join(workDir, id), { id, path: name }))) continue
      const signal = new AbortController().signal
      const answer = await effects.uploadGallery(id, { signal, progress: () => {} })
      if (!answer.ok) throw new Error(`${name} could not be shared: ${answer.error}`)
      tell(name)
    }
  } finally {
    effects?.close()
    await pages.close()
    // Without this, repeated calls in one process would pile up exit listeners.
    process.off('exit', clear)
    clear()
  }
}

async function adminClient(server: string) {
  // Asking for a token also tests the server: a refusal ends the run before anything is uploaded.
  const asked = await fetch(`${server}/control/token`, { method: 'POST', body: '{"account":"ada"}' })
  if (!asked.ok) throw new Error(`${server} is no development server`)
  const { token } = (await asked.json()) as { token: string }
  const transport = createServerTransport({ server, version: '0.0.0', kind: 'local', deviceId: () => 'seed' })
  return createServerClient({
    transport,
    session: { token: () => token, refused: () => false },
    answerHere: () => undefined,
    signedInAs: () => {},
    updateRequired: () => {},
  })
}

if (process.argv[1] && resolve(process.argv[1]) === import.meta.filename) {
  process.on('SIGTERM', () => process.exit(1)) // the rest follows at the next start
  process.on('SIGINT', () => process.exit(1))
  setPriority(15) // whoever starts the application at the same time goes first
  const server = process.argv[2] ?? process.env.LUMAQUILL_SERVER ?? 'http://127.0.0.1:8800'
  try {
    await seedEffects(server.replace(/\/+$/, ''), name => console.log(`In the collection: ${name}`))
    // Code 0 lets seedBeside write its stamp; failures and signals end with 1, so the next start
    // tries again.
    process.exit()
  } catch (error) {
    console.error('The sample effects are not all in the collection yet:', messageOf(error))
    process.exit(1)
  }
}
