import { statfsSync } from 'node:fs'
import { systemTar } from '../../../shared/node/platform'
import { run } from './ffmpeg'

const ROOM_BYTES = 1024 * 1024

/** Unpacks a gzipped archive that came over the network into a folder that is there. */
export async function unpack(archive: string, dir: string, signal?: AbortSignal): Promise<void> {
  try {
    await run(systemTar(), ['-xzf', archive, '-C', dir], signal)
  } catch (cause) {
    throw unpackingError(cause, dir)
  }
}

/** tar says in many ways and languages that the disk is full, and leaves it as full as it made it. */
export function unpackingError(cause: unknown, dir: string): unknown {
  const { bavail, bsize } = statfsSync(dir)
  return bavail * bsize < ROOM_BYTES
    ? new Error('ENOSPC: the disk is too full to unpack it', { cause })
    : cause
}
