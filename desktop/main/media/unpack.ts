import { systemTar } from '../../../shared/node/platform'
import { COMPLAIN_IN_ENGLISH } from '../base/download'
import { run } from './ffmpeg'

/** Unpacks a gzipped archive that came over the network into a folder that is there. */
export const unpack = (archive: string, dir: string, signal?: AbortSignal) =>
  run(systemTar(), ['-xzf', archive, '-C', dir], signal, undefined, { env: COMPLAIN_IN_ENGLISH })
