import { readFileSync, writeFileSync } from 'node:fs'

/** Makes an AAC sound of an MP4 file one in a codec that nobody knows. */
export function hideCodec(file: string, sound: 'first' | 'last') {
  const bytes = readFileSync(file)
  const at = sound === 'first' ? bytes.indexOf('mp4a', bytes.lastIndexOf('moov')) : bytes.lastIndexOf('mp4a')
  bytes.write('apac', at, 'latin1')
  bytes.write('free', bytes.indexOf('esds', at), 'latin1')
  writeFileSync(file, bytes)
}
