/*
 * Does for macOS what the shell asks of a system, by way of the system's own command line programs
 * and short scripts. Questions to those programs go through one helper that turns a failure into
 * an empty text, and each caller has an answer for that. The scripts at the end are texts that get
 * their input as arguments; the dialog's wishes and results travel as JSON. The key for secrets
 * lives in the keychain, one for each user data folder.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { appDataDir } from '../../../shared/node/platform'
import { macCopies } from './macCopies'
import { launch, runMacScript } from './runProgram'
import type { System } from './system'

export const mac: System = {
  copies: macCopies,

  folder(name, appName) {
    const library = join(homedir(), 'Library')
    return {
      home: homedir(),
      videos: join(homedir(), 'Movies'),
      downloads: join(homedir(), 'Downloads'),
      appData: appDataDir(),
      logs: join(library, 'Logs', appName),
    }[name]
  },

  languages() {
    // Picks the names out of the printed list, whatever its brackets and quotes. No match gives
    // null, also when the program failed, and then English is used.
    const names = ask('defaults', ['read', '-g', 'AppleLanguages']).match(/[a-z]{2,3}(-[A-Za-z0-9]+)*/g)
    return names ?? ['en']
  },
  // In the light style this setting does not exist, so the program fails, the text is empty and
  // the answer is false.
  isDark: () => ask('defaults', ['read', '-g', 'AppleInterfaceStyle']).includes('Dark'),

  // The file manager would need the member's permission to be told; the file service itself does not.
  async trash(path) {
    const { code, complaint } = await runMacScript(TRASH, path)
    if (code !== 0) throw new Error(`${path} could not be moved to the trash: ${complaint.trim()}`)
  },
  open: target => launch('/usr/bin/open', [target]),
  reveal: path => launch('/usr/bin/open', ['-R', path]),

  async choosePaths({ kinds, many, filters, startDir }) {
    // Any kind but the two named ones allows files and folders alike.
    const wish = {
      files: kinds !== 'folders',
      folders: kinds !== 'files',
      many,
      extensions: (filters ?? []).flatMap(filter => filter.extensions),
      startDir,
    }
    const { output } = await runMacScript(CHOOSE, JSON.stringify(wish))
    // Blank output, as from a script that failed, counts like a cancelled dialog: nothing chosen.
    return output.trim() ? (JSON.parse(output) as string[]) : []
  },

  alert: text => runMacScript(ALERT, text),

  secretKey(userDataDir) {
    // The folder is the account name, so each user data folder has a key of its own.
    const item = ['-a', userDataDir, '-s', 'Lumaquill']
    const kept = ask('security', ['find-generic-password', ...item, '-w']).trim()
    // 64 hex digits are the 32 bytes of a key; the pattern also turns away the empty text of a
    // failed search.
    if (/^[0-9a-f]{64}$/.test(kept)) return Buffer.from(kept, 'hex')
    const key = randomBytes(32)
    // As input, because other users can read command lines.
    const line = `add-generic-password -U -a "${userDataDir}" -s Lumaquill -w ${key.toString('hex')}\n`
    // Waits until the program has ended, so the key is returned only after that.
    execFileSync('security', ['-i'], { input: line, stdio: ['pipe', 'ignore', 'ignore'] })
    return key
  },

  registerLinkScheme() {
    // The application bundle's own description names its schemes.
  },
}

/**
 * A failure and an empty output look the same to the caller. The program gets no input, so it
 * cannot wait for any.
 */
function ask(program: string, args: string[]): string {
  try {
    return execFileSync(program, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
  } catch {
    return ''
  }
}

const ALERT = `function run([text]) {
  const app = Application.currentApplication()
  app.includeStandardAdditions = true
  app.displayAlert(text)
}`
/**
 * The call reports failure by returning false and filling in the error. Throwing turns that into a
 * failed script, whose code and complaint the caller reads.
 */
const TRASH = `ObjC.import('Foundation')
function run([path]) {
  const error = Ref()
  const item = $.NSURL.fileURLWithPath(path)
  if (!$.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(item, null, error))
    throw new Error(ObjC.unwrap(error[0].localizedDescription))
}`

/**
 * The accessory policy lets the panel show without an icon in the Dock. File types are set only
 * when there are extensions, as an empty list is not meant as "allow nothing". Any result but 1,
 * the OK button, gives an empty list.
 */
const CHOOSE = `ObjC.import('AppKit')
function run([text]) {
  const wish = JSON.parse(text)
  const app = $.NSApplication.sharedApplication
  app.setActivationPolicy($.NSApplicationActivationPolicyAccessory)
  const panel = $.NSOpenPanel.openPanel
  panel.canChooseFiles = wish.files
  panel.canChooseDirectories = wish.folders
  panel.allowsMultipleSelection = wish.many
  if (wish.extensions.length > 0) panel.allowedFileTypes = $(wish.extensions)
  if (wish.startDir) panel.directoryURL = $.NSURL.fileURLWithPath(wish.startDir)
  app.activateIgnoringOtherApps(true)
  if (panel.runModal != 1) return '[]'
  const paths = []
  for (let index = 0; index < panel.URLs.count; index++)
    paths.push(ObjC.unwrap(panel.URLs.objectAtIndex(index).path))
  return JSON.stringify(paths)
}`
