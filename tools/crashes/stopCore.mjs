// Loaded into a process before its own code: `node --import`. It notes every change that the process makes to files,
// and ends it with SIGKILL right before or amid the one that it is told. So any write can be cut short, also those
// that somebody adds tomorrow, and the application itself knows nothing of it.

import childProcess from 'node:child_process'
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'

const orderFile = process.env.LUMAQUILL_CRASH_ORDER
delete process.env.NODE_OPTIONS // programs that this one starts are their own

const plain = { ...fs }
const endNow = () => process.kill(process.pid, 'SIGKILL')

/** A path within the data folder or the projects root. Ids and numbers are others the next time. */
const tidy = path =>
  String(path)
    .replaceAll('\\', '/')
    .replace(/^.*\/Lumaquill Local\//, '')
    .replace(homedir().replaceAll('\\', '/'), '~')
    .replace(
      /[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}|\bp_[\w-]{12}(?![\w-])|\bLQ-[A-Z\d]+|\b[\da-f]{10,}\b/g,
      '*',
    )
    .replace(/\d+/g, '#')

let orderId = ''
let seen = new Map()
let depth = 0

/** `half` does a part of the change, for those that can stand half done. */
function visit(what, half) {
  if (depth > 0) return
  depth++ // Node's own functions call each other
  try {
    note(what, half)
  } finally {
    depth--
  }
}

function note(what, half) {
  let order
  try {
    order = JSON.parse(plain.readFileSync(orderFile, 'utf8'))
  } catch {
    return // nothing is asked for
  }
  if (order.id !== orderId) {
    orderId = order.id
    seen = new Map()
  }
  const count = (seen.get(what) ?? 0) + 1
  seen.set(what, count)
  const moment = count > 1 ? `${what} (${count})` : what
  plain.appendFileSync(order.notes, `${JSON.stringify({ moment, canBeHalf: half !== undefined })}\n`)
  if (!order.moment || !moment.startsWith(order.moment)) return
  if (order.isHalf) half?.()
  endNow()
}

const halfOf = data => {
  const bytes = typeof data === 'string' ? Buffer.from(data) : data
  return bytes.subarray(0, bytes.length / 2)
}
const filesBelow = path =>
  plain.statSync(path).isDirectory()
    ? plain.readdirSync(path).flatMap(name => filesBelow(join(path, name)))
    : [path]

function halfCopy(from, to) {
  const files = filesBelow(from)
  for (const file of files.slice(0, Math.ceil(files.length / 2))) {
    const target = join(to, file.slice(from.length))
    plain.mkdirSync(dirname(target), { recursive: true })
    plain.writeFileSync(target, halfOf(plain.readFileSync(file)))
  }
}
function halfRemoval(path) {
  if (!plain.existsSync(path)) return
  const files = filesBelow(path)
  for (const file of files.slice(0, Math.ceil(files.length / 2))) plain.unlinkSync(file)
}

const paths = new Map() // of open files
const nameOf = file => (typeof file === 'number' ? (paths.get(file) ?? 'an open file') : file)
const writes = flags => /[wa+]/.test(String(flags ?? 'r')) || (Number(flags) & 3) !== 0

/** What each function is about to do, told by its arguments. */
const changes = {
  writeFile: (file, data) => [`write ${tidy(nameOf(file))}`, () => plain.writeFileSync(file, halfOf(data))],
  appendFile: (file, data) => [
    `add to ${tidy(nameOf(file))}`,
    () => plain.appendFileSync(file, halfOf(data)),
  ],
  write: (file, data) => [`write ${tidy(nameOf(file))}`, () => plain.writeSync(file, halfOf(data))],
  open: (file, flags) => writes(flags) && [`open ${tidy(file)}`],
  truncate: file => [`cut ${tidy(file)}`],
  ftruncate: (file, size) => [`cut ${tidy(nameOf(file))}`, () => plain.ftruncateSync(file, size)],
  rename: (from, to) => [`rename ${tidy(from)} to ${tidy(to)}`],
  mkdir: path => !plain.existsSync(path) && [`make ${tidy(path)}`],
  copyFile: (from, to) => [`copy to ${tidy(to)}`, () => halfCopy(from, to)],
  cp: (from, to) => [`copy to ${tidy(to)}`, () => halfCopy(from, to)],
  link: (_from, to) => [`link ${tidy(to)}`],
  symlink: (_from, to) => [`link ${tidy(to)}`],
  rm: path => plain.existsSync(path) && [`remove ${tidy(path)}`, () => halfRemoval(path)],
  unlink: path => [`remove ${tidy(path)}`],
  rmdir: path => [`remove ${tidy(path)}`],
}

function watched(change, work) {
  return function (...args) {
    const told = change(...args)
    if (told) visit(...told)
    return work.apply(this, args)
  }
}
/** A function that waits may call others of these: they are one change. */
function watchedSync(change, work) {
  const noted = watched(change, (...args) => {
    depth++
    try {
      return work(...args)
    } finally {
      depth--
    }
  })
  return (...args) => noted(...args)
}

/** A folder of this name stands for another disk, which nothing can be renamed to. */
const OTHER_DISK = /[\\/]Other disk([\\/]|$)/
function renamed(rename) {
  return function (from, to, ...more) {
    const isAcross = OTHER_DISK.test(from) !== OTHER_DISK.test(to) && !/Trash/.test(to)
    if (!isAcross) return rename.call(this, from, to, ...more)
    throw Object.assign(new Error('EXDEV: cross-device link not permitted, rename'), { code: 'EXDEV' })
  }
}
plain.renameSync = renamed(plain.renameSync)
fs.promises.rename = renamed(fs.promises.rename)

for (const [name, change] of Object.entries(changes)) {
  fs[`${name}Sync`] = watchedSync(change, plain[`${name}Sync`])
  fs[name] = watched(change, plain[name])
  if (fs.promises[name]) fs.promises[name] = watched(change, fs.promises[name])
}

const openSync = fs.openSync
fs.openSync = (file, ...more) => {
  const opened = openSync(file, ...more)
  paths.set(opened, file)
  return opened
}

const open = fs.promises.open
fs.promises.open = async (file, flags, ...more) => {
  const handle = await open(file, flags, ...more)
  if (!writes(flags)) return handle
  paths.set(handle.fd, file)
  for (const name of ['writeFile', 'write', 'appendFile'])
    handle[name] = watched(data => changes.write(handle.fd, data), handle[name])
  handle.truncate = watched(size => changes.ftruncate(handle.fd, size), handle.truncate)
  return handle
}

// Folders are copied by the system's own program where it shares their storage.
const execFile = childProcess.execFile
const copies = (program, args) =>
  basename(program) === 'cp' && [`copy to ${tidy(args.at(-1))}`, () => halfCopy(args.at(-2), args.at(-1))]
childProcess.execFile = watched(copies, execFile)
childProcess.execFile[promisify.custom] = watched(copies, promisify(execFile))

syncBuiltinESMExports()
