// The local speech model: half a gigabyte that is fetched once and kept.

import { existsSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { systemTar } from '../../../shared/node/platform'
import { unfinished } from '../../../shared/node/wholeFile'
import { download } from '../base/download'
import { start } from './ffmpeg'
import { unpackingError } from './unpack'

const NAME = 'sherpa-onnx-nemo-parakeet-tdt-0.6b-v3-int8'
/**
 * A model folder counts as complete only when all four are there. Only their presence is checked,
 * not their content.
 */
const FILES = ['encoder.int8.onnx', 'decoder.int8.onnx', 'joiner.int8.onnx', 'tokens.txt']
const ARCHIVE_URL = `https://github.com/k2-fsa/sherpa-onnx/releases/download/asr-models/${NAME}.tar.bz2`
/**
 * Stands in for the archive's size in the progress when the server does not tell it.
 */
const USUAL_BYTES = 487_000_000

export type SpeechModelDeps = {
  userDataDir: string
  homeDir: string
  archiveUrl?: string
  /** How long a download may stand still. */
  stallMs?: number
}
type OnProgress = (fraction: number) => void

export function createSpeechModel({
  userDataDir,
  homeDir,
  archiveUrl = ARCHIVE_URL,
  stallMs,
}: SpeechModelDeps) {
  const modelsDir = join(userDataDir, 'models')
  const ownDir = join(modelsDir, NAME)
  // Another tool on this computer may have fetched the same model.
  const glintfoldDir = join(homeDir, '.cache', 'glintfold', 'parakeet', 'parakeet-tdt-0.6b-v3-int8')
  const isComplete = (dir: string) => FILES.every(name => existsSync(join(dir, name)))

  // The folder of this application comes first. Null means that neither folder has every file.
  const modelReady = () => [ownDir, glintfoldDir].find(isComplete) ?? null

  const listeners = new Set<OnProgress>()
  const tell = (fraction: number) => {
    for (const listener of listeners) listener(fraction)
  }
  // The download under way, shared by all callers; null when there is none.
  let running: Promise<string> | null = null

  /** One download serves everybody who waits for it, and it goes on when they no longer do. */
  async function ensureModel(onProgress: OnProgress): Promise<string> {
    const ready = modelReady()
    // In this case `onProgress` is never called.
    if (ready) return ready
    listeners.add(onProgress)
    // Nothing is awaited between the check above and this line, so two callers cannot start two
    // downloads into the same folder. Resetting afterwards, also on failure, lets the next call
    // try again.
    running ??= fetchModel().finally(() => {
      running = null
      listeners.clear()
    })
    return running
  }

  async function fetchModel(): Promise<string> {
    const archive = unfinished(join(modelsDir, `${NAME}.tar.bz2`))
    const extracting = join(modelsDir, 'extracting')
    const clear = () =>
      Promise.all([extracting, archive].map(path => rm(path, { recursive: true, force: true })))
    // The `finally` below does not run when the process ends midway, so remains of an earlier
    // attempt are removed here first.
    await clear()
    await mkdir(extracting, { recursive: true })
    try {
      await fetchArchive(archive)
      const args = ['-xjf', archive, '-C', extracting]
      const { exitCode } = await start(systemTar(), args, { input: 'ignore', output: 'ignore' }).ended
      if (exitCode !== 0)
        throw unpackingError(new Error(`unpacking the model failed (${exitCode})`), extracting)

      // A folder cannot be renamed onto one that has files in it, so an incomplete model has to go
      // first. Both paths lie in `modelsDir`, which makes the move a plain rename, without copying
      // half a gigabyte.
      await rm(ownDir, { recursive: true, force: true })
      const unpacked = join(extracting, NAME)
      if (existsSync(unpacked)) await rename(unpacked, ownDir)
    } finally {
      await clear() // half a gigabyte of no use, often on a disk that is full
    }
    // Also catches an archive that unpacked without error but held no folder called `NAME`.
    if (!isComplete(ownDir)) throw new Error('the model download is incomplete')
    tell(1)
    return ownDir
  }

  async function fetchArchive(file: string) {
    let size = USUAL_BYTES
    async function ask(signal: AbortSignal) {
      const response = await fetch(archiveUrl, { signal })
      if (!response.ok || !response.body) throw new Error(`model download failed (${response.status})`)
      // A missing header gives null, which becomes 0, and so the usual size stays.
      size = Number(response.headers.get('content-length')) || size
      return response.body
    }
    await download(file, ask, {
      silenceMs: stallMs,
      // With the usual size, 243,500,000 bytes tell 0.5. The cap holds back the 1 until the model
      // is unpacked and checked, and keeps an archive larger than expected from exceeding it.
      onReceived: bytes => tell(Math.min(0.99, bytes / size)),
    })
  }

  return { modelReady, ensureModel }
}
