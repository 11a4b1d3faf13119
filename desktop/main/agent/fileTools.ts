// Files and folders in the hands of an agent.

import { createReadStream, existsSync, mkdirSync, readdirSync, renameSync } from 'node:fs'
import { open, readFile } from 'node:fs/promises'
import { dirname, extname, join } from 'node:path'
import { asString, type JsonRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { clone } from '../base/cloneFiles'
import { isDir } from '../base/folders'
import { EFFECT_META } from '../effects/library/effectFiles'
import { renewEffect } from '../effects/library/newEffect'
import type { AgentTask, Tool, ToolAnswer } from './agentTask'
import { editedFile } from './editFile'
import { listing } from './folderWalks'
import type { TurnBackups } from './turnBackups'
import { contentPlace, exists, insideRoot, ownPlace, relOf, resolveInside } from './workspacePaths'

/**
 * The ending alone makes a file a picture, whatever its bytes are. Keys are in lower case because
 * the ending is lowered before the lookup, so `a.PNG` is found.
 */
const PICTURES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
}
const TEXT_PROBE_BYTES = 8192
const PIECE_BYTES = 1024 * 1024

export const readingTools = {
  list_files: {
    writes: [],
    async run(root, { input }) {
      // `rootAllowed` lets an empty path stand for the workspace itself, which the changing tools
      // refuse.
      const folder = resolveInside(root, asString(input.path), { rootAllowed: true })
      if (!isDir(folder)) throw new Error(`${asString(input.path) || '.'} is not a folder`)
      const lines = await listing(root, folder, { recursive: input.recursive === true })
      return { ok: true, text: lines.join('\n') || '(empty)' }
    },
  },

  read_file: {
    writes: [],
    async run(root, { input }) {
      const place = resolveInside(root, input.path)
      if (!isPlainFile(place)) throw new Error(`${input.path} is not a file`)
      // The ending is looked up before the probe, as pictures usually hold zero bytes and would be
      // refused as binary.
      const type = PICTURES[extname(place).toLowerCase()]
      // Told by its beginning: a film is not read whole for this.
      if (!type && (await isBinary(place))) throw new Error(`${input.path} is a binary file`)
      if (type) {
        const bytes = await readFile(place)
        const label = asString(input.path)
        const images = [{ type, data: bytes.toString('base64'), label }]
        return { ok: true, text: `${label} (${bytes.length} bytes)`, images }
      }
      return { ok: true, text: await askedLines(place, input) }
    },
  },
} satisfies Record<string, Tool>

/** The tools that change places: each is kept first. */
export function changingTools({ keep }: TurnBackups, trash: (path: string) => Promise<void>) {
  // Everything that can refuse the write comes before `keep`, and `keep` comes before the first
  // change on disk. Whether the file was there must also be asked before writing, or each answer
  // would say `modified`.
  async function write(root: string, task: AgentTask, bytes: Buffer): Promise<ToolAnswer> {
    const place = resolveInside(root, task.input.path)
    if (isDir(place)) throw new Error(`${task.input.path} is a folder`)
    // Through a link, the file behind it is kept and written, and the link stays a link. The
    // answer still names the path that was asked for.
    const target = contentPlace(place)
    const change = exists(target) ? 'modified' : 'created'
    await keep(root, task.turn, target)
    mkdirSync(dirname(target), { recursive: true })
    writeAtomic(target, bytes, { flush: true })
    const path = relOf(root, place)
    return { ok: true, text: `wrote ${path} (${bytes.length} bytes)`, changes: [{ path, change }] }
  }

  return {
    write_file: {
      writes: ['path'],
      run: (root, task) => write(root, task, Buffer.from(asString(task.input.content))),
    },
    put_file: {
      writes: ['path'],
      run: (root, task) => write(root, task, Buffer.from(asString(task.input.base64), 'base64')),
    },

    edit_file: {
      writes: ['path'],
      async run(root, task) {
        const { input } = task
        const place = resolveInside(root, input.path)
        if (!isPlainFile(place)) throw new Error(`${input.path} is not a file`)
        const target = contentPlace(place)
        const path = relOf(root, place)
        const edit = { old: asString(input.old), new: asString(input.new), all: input.all === true }
        // The edit is worked out in memory first. When `old` is missing, or found more than once
        // without `all`, this throws and nothing has been kept or written.
        const { bytes, count } = editedFile(await readFile(target), edit, path)
        await keep(root, task.turn, target)
        writeAtomic(target, bytes, { flush: true })
        const places = count === 1 ? '1 place' : `${count} places`
        return { ok: true, text: `edited ${path} (${places})`, changes: [{ path, change: 'modified' }] }
      },
    },

    copy: {
      writes: ['to'],
      async run(root, task) {
        const { from, to, fromPath, toPath } = way(root, task)
        // The source is compared by its content and the target by its own place, with links on the
        // way followed. If `link` leads to `Copy`, copying `Copy` to `link/src/in` is refused,
        // since the copy would go on copying itself.
        if (insideRoot(contentPlace(from), ownPlace(to))) throw inItself(task)
        await keep(root, task.turn, to)
        const isEffect = isDir(from) && existsSync(join(from, EFFECT_META))
        // An effect is copied entry by entry to leave out the `output` folder at its top. A folder
        // of that name deeper down comes along with its parent.
        if (isEffect) {
          mkdirSync(to, { recursive: true })
          for (const name of readdirSync(from))
            if (name !== 'output') await clone(join(from, name), join(to, name))
        } else await clone(from, to)
        // This works on the finished copy, which until now carries the id of its source. Two
        // effects with one id could not be told apart.
        const id = isEffect ? renewEffect(to, from) : null
        return {
          ok: true,
          json: { path: toPath, ...(id && { id }) },
          changes: [{ path: toPath, change: 'copied', from: fromPath }],
        }
      },
    },

    move: {
      writes: ['from', 'to'],
      async run(root, task) {
        const { from, to, fromPath, toPath } = way(root, task)
        // A rename into itself would fail anyway, but only after the folders on the way had been
        // made. Here the link itself is what moves, so its own place is compared and not what it
        // leads to.
        if (insideRoot(ownPlace(from), ownPlace(to))) throw inItself(task)
        await keep(root, task.turn, from, to)
        mkdirSync(dirname(to), { recursive: true })
        renameSync(from, to)
        return {
          ok: true,
          text: `moved ${fromPath} to ${toPath}`,
          changes: [{ path: toPath, change: 'moved', from: fromPath }],
        }
      },
    },

    trash: {
      writes: ['path'],
      // The copy for undo is made first, because nothing is left at the place once it is in the
      // Trash.
      async run(root, task) {
        const place = resolveInside(root, task.input.path)
        if (!exists(place)) throw new Error(`${task.input.path} does not exist`)
        await keep(root, task.turn, place)
        await trash(place)
        const path = relOf(root, place)
        return { ok: true, text: `moved ${path} to the Trash`, changes: [{ path, change: 'trashed' }] }
      },
    },
  } satisfies Record<string, Tool>
}

const inItself = ({ input }: AgentTask) => new Error(`${input.to} lies in ${input.from}`)

/** Where a copy or a move goes from and to. */
function way(root: string, { input }: AgentTask) {
  // A target that exists is refused, so neither a copy nor a move overwrites anything. Both checks
  // come before the callers keep or create something.
  const from = resolveInside(root, input.from)
  const to = resolveInside(root, input.to)
  if (!exists(from)) throw new Error(`${input.from} does not exist`)
  if (exists(to)) throw new Error(`${input.to} already exists`)
  return { from, to, fromPath: relOf(root, from), toPath: relOf(root, to) }
}

const isPlainFile = (path: string) => existsSync(path) && !isDir(path)

async function isBinary(path: string): Promise<boolean> {
  const file = await open(path)
  try {
    // Only the bytes that were read may be searched. The buffer starts out filled with zeros, so
    // without the cut every file shorter than the probe would pass for binary.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(TEXT_PROBE_BYTES), 0, TEXT_PROBE_BYTES, 0)
    return buffer.subarray(0, bytesRead).includes(0)
  } finally {
    await file.close()
  }
}

const LINE_FEED = 10

/**
 * Lines count from 1, and numbers given as text work too. A missing or useless value becomes NaN
 * or fails the comparison; when that holds for both, the whole file is read. An offset behind the
 * end gives an empty text.
 */
async function askedLines(file: string, { offset, limit }: JsonRecord): Promise<string> {
  const [from, count] = [Math.floor(Number(offset)), Math.floor(Number(limit))]
  if (!(from > 0) && !(count > 0)) return readFile(file, 'utf8')
  // For `1\n2\n3\n4\n5` with offset 3 and limit 2, `before` is 2 and `left` is 2: two line feeds
  // are skipped, then `3\n4\n` is taken and its last line feed dropped. Both counters run on from
  // piece to piece.
  let before = from > 0 ? from - 1 : 0
  let left = count > 0 ? count : Number.POSITIVE_INFINITY
  const pieces: Buffer[] = []
  // Piece by piece, up to the last line asked for: the file may be a log of gigabytes.
  for await (const piece of createReadStream(file, { highWaterMark: PIECE_BYTES }) as AsyncIterable<Buffer>) {
    let at = 0
    while (before > 0 && at < piece.length) if (piece[at++] === LINE_FEED) before--
    const start = at
    while (left > 0 && at < piece.length) if (piece[at++] === LINE_FEED) left--
    // When the last line is complete, `at` stands one behind its line feed, so `at - 1` leaves
    // that out. Otherwise the rest of the piece is wanted, or nothing while lines are still being
    // skipped.
    pieces.push(piece.subarray(start, left > 0 ? at : at - 1))
    if (left === 0) break
  }
  // Decoding waits until the pieces are joined, since a character of several bytes may be split
  // between two of them. Counting in bytes is sound because in UTF-8 a 10 is never part of another
  // character.
  return Buffer.concat(pieces).toString('utf8')
}
