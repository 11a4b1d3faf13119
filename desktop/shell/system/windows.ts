/*
 * Implements the shell's system functions on Windows with the tools that come with it. Settings
 * are read and written through reg.exe, files and addresses are opened by Explorer or rundll32,
 * and dialogs, the Recycle Bin and data protection are reached through short PowerShell scripts.
 * Those scripts share a prelude that reads their one argument from standard input, and they answer
 * through output and exit code.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, win32 } from 'node:path'
import { appDataDir, windowsDir, windowsPowershell } from '../../../shared/node/platform'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { KEY_BYTES } from '../secrets'
import { launch, runProgram } from './runProgram'
import type { System } from './system'

export const windows: System = {
  copies: null,

  // The whole table is built before one entry is picked, so each call looks up both movable
  // folders in the registry.
  folder(name, appName) {
    return {
      home: homedir(),
      videos: userFolder('My Video') ?? join(homedir(), 'Videos'),
      downloads: userFolder('{374DE290-123F-4565-9164-39C4925E467B}') ?? join(homedir(), 'Downloads'),
      appData: appDataDir(),
      logs: join(appDataDir(), appName, 'logs'),
    }[name]
  },

  languages() {
    // reg.exe prints a list with a literal \0 between its entries: "de-DE\0en-US" becomes two
    // languages.
    const wanted = registryValue('HKCU\\Control Panel\\Desktop', 'PreferredUILanguages')
    return wanted ? wanted.split('\\0').filter(Boolean) : [Intl.DateTimeFormat().resolvedOptions().locale]
  },
  // reg.exe prints numbers in hex. A missing value gives null and counts as light.
  isDark: () =>
    registryValue(
      'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize',
      'AppsUseLightTheme',
    ) === '0x0',

  async trash(path) {
    const { code, complaint } = await powershell(TRASH, path)
    if (code !== 0) throw new Error(`${path} could not be moved to the Recycle Bin: ${complaint.trim()}`)
  },
  // The arguments are passed verbatim, so the quotation marks set by the command builders reach
  // Explorer as written.
  open: target => start(openingCommand(target)),
  reveal: path => start(revealingCommand(path)),

  async choosePaths({ kinds, many, filters, startDir }) {
    // A filter named Video with mp4 and mov becomes "Video|*.mp4;*.mov", the form that the Windows
    // Forms dialog expects.
    const filter = (filters ?? [])
      .map(({ name, extensions }) => `${name}|${extensions.map(end => `*.${end}`).join(';')}`)
      .join('|')
    const wish = { folders: kinds === 'folders', many, filter, startDir: startDir ?? '' }
    const { output } = await powershell(CHOOSE, JSON.stringify(wish))
    // The script prints one path per line, and nothing when the dialog is cancelled, which gives
    // an empty list.
    return output
      .split('\n')
      .map(line => line.trim())
      .filter(Boolean)
  },

  alert: text => powershell(ALERT, text),

  // The data protection service ties the key to the user's sign-in on this computer.
  secretKey(userDataDir) {
    const file = join(userDataDir, 'secret.key')
    try {
      const key = protectedData('Unprotect', readFileSync(file))
      // A key of the wrong length falls through and is replaced, just like one that cannot be
      // unprotected.
      if (key.length === KEY_BYTES) return key
    } catch {
      // There is none yet, or it was damaged.
    }
    const key = randomBytes(KEY_BYTES)
    writeAtomic(file, protectedData('Protect', key))
    return key
  },

  registerLinkScheme(scheme, appName, command) {
    const root = `HKCU\\Software\\Classes\\${scheme}`
    // Each part gets its own quotation marks, so paths with spaces hold together. Windows puts the
    // link in place of %1.
    const line = [...command, '%1'].map(part => `"${part}"`).join(' ')
    const add = (...args: string[]) => runProgram('reg.exe', ['add', ...args, '/f'])
    // The adds run one after another without holding up the caller. A failing one resolves with
    // its code, so the next still runs.
    void add(root, '/ve', '/d', `URL:${appName}`)
      .then(() => add(root, '/v', 'URL Protocol', '/d', ''))
      .then(() => add(`${root}\\shell\\open\\command`, '/ve', '/d', line))
  },
}

type Command = { program: string; args: string[] }

// Explorer cuts what it is given at commas, also an address with a question in it. So paths stand in quotation marks
// where it looks for them, and addresses go to the system's own handler.
const explorer = (line: string): Command => ({ program: 'explorer.exe', args: [line] })
export const revealingCommand = (path: string) => explorer(`/select,"${path}"`)
export const openingCommand = (target: string): Command =>
  /^https?:/i.test(target)
    ? {
        program: win32.join(windowsDir(), 'System32', 'rundll32.exe'),
        args: ['url.dll,FileProtocolHandler', target],
      }
    : explorer(`"${target}"`)

/** Explorer ends with 1 even when it worked. */
const start = ({ program, args }: Command) =>
  launch(program, args, { windowsVerbatimArguments: true }).then(() => true)

/** Members move these folders to larger disks. */
function userFolder(name: string): string | null {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'
  // Values here may still contain variables. A missing value or a folder that does not exist gives
  // null, and the caller falls back to the folder under the home directory.
  const path = withVariables(registryValue(key, name) ?? '')
  return existsSync(path) ? path : null
}
/**
 * Unknown names stay as they are, percent signs included.
 */
export const withVariables = (text: string, env: Record<string, string | undefined> = process.env) =>
  text.replace(/%([^%]+)%/g, (whole, name) => env[name] ?? whole)

/**
 * Null when the key or the value is missing, because reg.exe then fails and execFileSync throws.
 */
function registryValue(key: string, name: string): string | null {
  try {
    const text = execFileSync('reg.exe', ['query', key, '/v', name], {
      encoding: 'utf8',
      stdio: 'pipe',
      windowsHide: true,
    })
    // The row "AppsUseLightTheme REG_DWORD 0x0" yields "0x0". Spaces inside a value survive, those
    // after it do not.
    return /REG_\w+\s+(.*\S)/.exec(text)?.[1] ?? null
  } catch {
    return null
  }
}

// Arguments come as input: no quoting rule applies to them, and no other user sees them.
const READ = `[Console]::InputEncoding = [Console]::OutputEncoding = [Text.Encoding]::UTF8
$ErrorActionPreference = 'Stop'
$given = [Console]::In.ReadToEnd()
`
const ALERT = `Add-Type -AssemblyName System.Windows.Forms
[void][Windows.Forms.MessageBox]::Show($given)`
/**
 * Windows Forms dialogs need the single-threaded mode that -STA sets. Since the prelude stops at
 * the first error, a failed script shows in the exit code.
 */
const powershell = (text: string, given: string) =>
  runProgram(windowsPowershell(), ['-NoProfile', '-STA', '-EncodedCommand', encoded(READ + text)], {
    input: given,
  })
/**
 * PowerShell takes an encoded command only as base64 of UTF-16LE.
 */
const encoded = (text: string) => Buffer.from(text, 'utf16le').toString('base64')

/**
 * Runs synchronously and throws when the script fails; secretKey relies on that to notice a
 * damaged file. Bytes travel as base64 both ways, since the pipes carry text.
 */
function protectedData(how: 'Protect' | 'Unprotect', bytes: Buffer): Buffer {
  const text = `${READ}Add-Type -AssemblyName System.Security
[Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${how}([Convert]::FromBase64String($given), $null, 'CurrentUser'))`
  const answer = execFileSync(windowsPowershell(), ['-NoProfile', '-EncodedCommand', encoded(text)], {
    input: bytes.toString('base64'),
    encoding: 'utf8',
    windowsHide: true,
  })
  return Buffer.from(answer.trim(), 'base64')
}

/**
 * LiteralPath keeps brackets in a name from acting as wildcards. Folders and files need different
 * methods.
 */
const TRASH = `Add-Type -AssemblyName Microsoft.VisualBasic
$files = [Microsoft.VisualBasic.FileIO.FileSystem]
if (Test-Path -LiteralPath $given -PathType Container) { $files::DeleteDirectory($given, 'OnlyErrorDialogs', 'SendToRecycleBin') }
else { $files::DeleteFile($given, 'OnlyErrorDialogs', 'SendToRecycleBin') }`

/**
 * The topmost owner keeps the dialog in front of other windows.
 */
const CHOOSE = `Add-Type -AssemblyName System.Windows.Forms
$wish = $given | ConvertFrom-Json
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($wish.folders) {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ SelectedPath = $wish.startDir }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.SelectedPath }
} else {
  $dialog = New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = $wish.many; Filter = $wish.filter; InitialDirectory = $wish.startDir }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileNames }
}`
