/*
 * Does for Linux what the shell asks of a system: folders, languages, dialogs, trash, links and
 * the key for secrets. Much of it goes through programs that a desktop may or may not have, so
 * most of these steps have something to fall back on. The key prefers the keyring and uses a file
 * in the user data folder only when that fails. Folder names come from the member's own settings
 * first, and from the usual English names otherwise.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { appDataDir } from '../../../shared/node/platform'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { onPath } from '../chromium/findBrowser'
import { KEY_BYTES } from '../secrets'
import type { OpenDialog } from '../shell'
import { secretInKeyring } from './keyring'
import { linuxCopies } from './linuxCopies'
import { linuxTrash } from './linuxTrash'
import { launch, runProgram } from './runProgram'
import type { System } from './system'

export const linux: System = {
  copies: linuxCopies,

  folder(name, appName) {
    switch (name) {
      case 'home':
        return homedir()
      case 'videos':
        return userDir('VIDEOS') ?? join(homedir(), 'Videos')
      case 'downloads':
        return userDir('DOWNLOAD') ?? join(homedir(), 'Downloads')
      case 'appData':
        return appDataDir()
      case 'logs':
        // With || an empty variable counts as unset, which ?? would not do.
        return join(process.env.XDG_STATE_HOME || join(homedir(), '.local/state'), appName, 'logs')
    }
  },

  languages() {
    const { LANGUAGE = '', LC_ALL, LC_MESSAGES, LANG = '' } = process.env
    // The list in LANGUAGE goes first, then the first of the other three that is not empty.
    const locales = [...LANGUAGE.split(':'), LC_ALL || LC_MESSAGES || LANG]
    // "de_DE.UTF-8" loses its ending and becomes "de-DE".
    const named = locales.map(locale => locale.replace(/[.@].*/, '').replace('_', '-'))
    // Runs after the endings are cut, so "C.UTF-8" is dropped as "C" and two spellings of one
    // language become one.
    const languages = [...new Set(named)].filter(name => name && name !== 'C' && name !== 'POSIX')
    return languages.length > 0 ? languages : ['en']
  },

  isDark() {
    try {
      const schema = ['get', 'org.gnome.desktop.interface', 'color-scheme']
      return execFileSync('gsettings', schema, { encoding: 'utf8', stdio: 'pipe' }).includes('dark')
    } catch {
      return false // another desktop; the page tells soon
    }
  },

  trash: linuxTrash,
  open: target => launch('xdg-open', [target]),

  async reveal(path) {
    // Commas separate the items of an array for this program, so one in a path has to be escaped.
    // Where no file manager answers, the folder around the item is opened instead.
    const { code } = await runProgram('dbus-send', [
      '--session',
      '--print-reply',
      '--dest=org.freedesktop.FileManager1',
      '/org/freedesktop/FileManager1',
      'org.freedesktop.FileManager1.ShowItems',
      `array:string:${pathToFileURL(path).href.replaceAll(',', '%2C')}`,
      'string:',
    ])
    return code === 0 || launch('xdg-open', [dirname(path)])
  },

  choosePaths(dialog) {
    const program = onPath('zenity') ?? onPath('kdialog')
    // Null says that there is no program for dialogs, unlike an empty list, which says that
    // nothing was chosen.
    if (!program) return null
    const args = program.endsWith('zenity') ? zenityArgs(dialog) : kdialogArgs(dialog)
    return runProgram(program, args).then(({ output }) => output.split(SEPARATOR).filter(Boolean))
  },

  async alert(text) {
    const { code } = await runProgram('zenity', ['--error', '--no-markup', '--text', text])
    // Only a null code leads to the second program; any other code of the first does not, or the
    // member could see the text twice.
    if (code === null) await runProgram('kdialog', ['--error', text])
  },

  // A file beside the session would make every copy of the folder a sign-in, so it is only for where no keyring is.
  async secretKey(userDataDir) {
    const file = join(userDataDir, 'secret.key')
    const inFile = existsSync(file) ? readFileSync(file) : null
    // A file of any other length, such as an empty one, counts as no key.
    const known = inFile?.length === KEY_BYTES ? inFile : null
    try {
      // The key from the file goes in as the given one, so what it has encrypted still opens after
      // the move.
      const key = await secretInKeyring(userDataDir, known, () => randomBytes(KEY_BYTES))
      // Only once the keyring has the key: if the call above fails, the file is still there.
      rmSync(file, { force: true })
      return key
    } catch {
      // A good key in the file stays in use while the keyring fails; a new one is made only where
      // there is none.
      if (known) return known
      const key = randomBytes(KEY_BYTES)
      writeAtomic(file, key, { mode: 0o600 })
      return key
    }
  },

  registerLinkScheme(scheme, appName, command) {
    const dir = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications')
    const quoted = command.map(part => `"${part.replace(/(["`$\\])/g, '\\$1')}"`).join(' ')
    mkdirSync(dir, { recursive: true })
    writeFileSync(
      join(dir, `${scheme}.desktop`),
      [
        '[Desktop Entry]',
        'Type=Application',
        `Name=${appName}`,
        `Exec=${quoted} %u`,
        'NoDisplay=true',
        `MimeType=x-scheme-handler/${scheme};`,
        '',
      ].join('\n'),
    )
    // Comes after the file is written, since it names that file. Nobody waits for the result.
    void runProgram('xdg-mime', ['default', `${scheme}.desktop`, `x-scheme-handler/${scheme}`])
  },
}

// The member may have given these folders names of their own language. Naming the home folder itself means "none".
function userDir(name: string): string | null {
  try {
    const text = readFileSync(join(appDataDir(), 'user-dirs.dirs'), 'utf8')
    // Without a matching line the value is undefined, which ends as null. Lines starting with # do
    // not match, as the name has to stand at the start.
    const [, value] = new RegExp(`^XDG_${name}_DIR="(.*)"`, 'm').exec(text) ?? []
    // "$HOME/Filme" becomes the full path; "$HOME/" becomes the home folder itself and so gives
    // null.
    const dir = value?.replace('$HOME', homedir()).replace(/\/$/, '')
    return dir && dir !== homedir() ? dir : null
  } catch {
    return null
  }
}

// Names may hold spaces, commas and bars, but hardly a line break.
const SEPARATOR = '\n'

/**
 * The slash after the start folder makes the dialog open inside it instead of selecting it in the
 * folder above.
 */
function zenityArgs({ kinds, many, filters, startDir }: Omit<OpenDialog, 'window'>): string[] {
  return [
    '--file-selection',
    `--separator=${SEPARATOR}`,
    ...(many ? ['--multiple'] : []),
    ...(kinds === 'folders' ? ['--directory'] : []),
    ...(startDir ? [`--filename=${startDir}/`] : []),
    ...(filters ?? []).map(
      ({ name, extensions }) =>
        `--file-filter=${name} | ${bothCases(extensions)
          .map(end => `*.${end}`)
          .join(' ')}`,
    ),
  ]
}

function kdialogArgs({ kinds, many, filters, startDir }: Omit<OpenDialog, 'window'>): string[] {
  const from = startDir ?? homedir()
  if (kinds === 'folders') return ['--getexistingdirectory', from]
  const shown = (filters ?? []).map(
    ({ name, extensions }) =>
      `${name} (${bothCases(extensions)
        .map(end => `*.${end}`)
        .join(' ')})`,
  )
  // With separate output each path is on its own line, which is what the caller splits at.
  return [...(many ? ['--multiple', '--separate-output'] : []), '--getopenfilename', from, shown.join(' | ')]
}

/**
 * The patterns tell upper from lower case: 'mp4' becomes 'mp4' and 'MP4', though a mixed "Mp4"
 * still does not match.
 */
const bothCases = (extensions: string[]) => extensions.flatMap(end => [end, end.toUpperCase()])
