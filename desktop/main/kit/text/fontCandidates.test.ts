/*
 * Checks which fonts `candidates` offers when a plain font file and a collection are given
 * together. The collection is built from the plain file by renaming copies of it, so the faces
 * differ in name alone.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { repoDir } from '../../../../tools/build'
import { candidates } from './fontCandidates'

const ownFile = join(repoDir, 'shared/fonts/Anton-Regular.ttf')

/** A font file that holds the same letters under each of the names, which are as long as the real one. */
function collectionOf(names: string[]): Buffer {
  // The header has 12 bytes, with the number of fonts at byte 8, then a 4-byte offset for each
  // font.
  const head = Buffer.alloc(12 + 4 * names.length)
  head.write('ttcf')
  head.writeUInt32BE(names.length, 8)
  return names.reduce((whole, name, index) => {
    const font = Buffer.from(readFileSync(ownFile))
    for (const encoding of ['latin1', 'utf16le'] as const) {
      const [before, after] = ['Anton-Regular', name].map(text => Buffer.from(text, encoding))
      // Big-endian letters begin a byte earlier than little-endian ones.
      for (let at = font.indexOf(before!); at !== -1; at = font.indexOf(before!)) after!.copy(font, at)
    }
    // Table records take 16 bytes from byte 12, with the offset at their byte 8. Offsets count
    // from the start of the collection, hence the shift.
    for (let at = 20; at < 12 + font.readUInt16BE(4) * 16; at += 16)
      font.writeUInt32BE(font.readUInt32BE(at) + whole.length, at)
    whole.writeUInt32BE(whole.length, 12 + 4 * index)
    return Buffer.concat([whole, font])
  }, head)
}

test('a collection offers each drawing once, as it is written in China', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'fonts-'))
  const file = join(dir, 'all.ttc')
  // Without their region the JP, SC and KR names are all `Ant-Regular`; SC replaces JP and KR does
  // not replace SC.
  writeFileSync(file, collectionOf(['AntJP-Regular', 'AntSC-Regular', 'Anton-Italics', 'AntKR-Regular']))
  const found = await candidates([ownFile, file])
  rmSync(dir, { recursive: true })
  expect(found.map(({ name, face }) => [name, face])).toEqual([
    ['Anton-Regular', undefined],
    ['AntSC-Regular', 1],
    ['Anton-Italics', 2],
  ])
  expect(found.map(({ has }) => has(0x41))).toEqual([true, true, true])
})
