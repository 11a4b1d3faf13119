// Every fact that differs between operating systems, settled once, so that no other file asks which one it runs on.
//
// What goes over the wire and what the page words knows two systems, Windows and the Mac; everything else counts as
// the Mac there. Facts about the files of this computer know Linux too.

import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { homedir, release as osRelease } from 'node:os'
import { dirname, join, posix, sep, win32 } from 'node:path'

export type System = 'mac' | 'windows' | 'linux'
type Env = Record<string, string | undefined>

export const SYSTEM: System =
  process.platform === 'win32' ? 'windows' : process.platform === 'darwin' ? 'mac' : 'linux'
export const IS_WINDOWS = SYSTEM === 'windows'
export const IS_MAC = SYSTEM === 'mac'
export const PLATFORM = IS_WINDOWS ? 'win32' : 'darwin'
export const OS_NAME = IS_WINDOWS ? 'Windows' : 'macOS'

/** "macOS 26.1": how reports name the system. */
export function systemVersion(): string {
  const file = '/System/Library/CoreServices/SystemVersion.plist'
  const plist = IS_MAC && existsSync(file) ? readFileSync(file, 'utf8') : ''
  const version = /<key>ProductVersion<\/key>\s*<string>([^<]+)/.exec(plist)?.[1]
  return `${OS_NAME} ${version ?? osRelease()}`
}

/** Where applications keep their data: each has a folder of its own in there. */
export function appDataDir(system: System = SYSTEM, env: Env = process.env, home = homedir()): string {
  switch (system) {
    case 'windows':
      return env.APPDATA || win32.join(home, 'AppData', 'Roaming')
    case 'mac':
      return `${home}/Library/Application Support`
    case 'linux':
      return env.XDG_CONFIG_HOME || `${home}/.config`
  }
}

// Programs

export const exe = (name: string) => (IS_WINDOWS ? `${name}.exe` : name)

export const windowsDir = (env: Env = process.env) => env.WINDIR || env.SystemRoot || 'C:\\Windows'

/** Windows PowerShell 5.1, where every Windows has it. */
export const windowsPowershell = () =>
  win32.join(windowsDir(), 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')

export const systemTar = () => (IS_WINDOWS ? win32.join(windowsDir(), 'System32', 'tar.exe') : '/usr/bin/tar')

/**
 * The program that turns speech to words with what the system itself brings along: the Mac's own recognition, or
 * PocketSphinx on Linux behind a small program among the core's built files. Null where there is none.
 */
export function speechProgram(
  { binDir, coreDir }: { binDir: string; coreDir: string },
  { system, arch, release, path }: SpeechHost = { system: SYSTEM, arch: process.arch, release: osRelease() },
  exists: (file: string) => boolean = existsSync,
): string | null {
  if (system === 'linux') {
    const found = (path ?? process.env.PATH ?? '')
      .split(':')
      .some(dir => exists(`${dir}/pocketsphinx_continuous`))
    return found ? join(coreDir, 'linuxSpeech.js') : null
  }
  // macOS 26 reports itself as release 25 of its kernel.
  if (system !== 'mac' || arch !== 'arm64' || Number.parseInt(release, 10) < 25) return null
  const program = join(binDir, 'lumaquill-speech')
  return exists(program) ? program : null
}
type SpeechHost = { system: System; arch: string; release: string; path?: string }

/** The shell that runs a member's command lines. Windows runs them in PowerShell, whatever stands here. */
export function commandShell(system: System = SYSTEM, env: Env = process.env): string {
  const chosen = env.SHELL ?? ''
  if (/(^|\/)(zsh|bash)$/.test(chosen)) return chosen
  return system === 'linux' ? '/bin/bash' : '/bin/zsh'
}

/**
 * The program, with its first arguments, that copies a folder by sharing its storage. Null where there is none.
 * Node's own copy takes five times as long for many small files.
 */
export const CLONE_DIR_COMMAND: readonly [string, ...string[]] | null = IS_WINDOWS
  ? null
  : ['/bin/cp', ...(IS_MAC ? ['-cR'] : ['-dR', '--preserve=timestamps', '--reflink=auto'])]

/** Longest file name in bytes, where the file system counts them. Leaves room for an added number or ending. */
export const MAX_NAME_BYTES = SYSTEM === 'linux' ? 200 : Number.POSITIVE_INFINITY

// Fonts

export function systemFontDirs(system: System = SYSTEM, env: Env = process.env, home = homedir()): string[] {
  switch (system) {
    case 'windows':
      return [win32.join(windowsDir(env), 'Fonts'), windowsUserFonts(env, home)]
    case 'mac':
      return ['/System/Library/Fonts', '/Library/Fonts', `${home}/Library/Fonts`, ...downloadedMacFonts()]
    case 'linux':
      return ['/usr/share/fonts', '/usr/local/share/fonts', `${home}/.local/share/fonts`, `${home}/.fonts`]
  }
}

/** Where members put fonts themselves, apart from those that came with the system. Linux makes no difference. */
export function installedFontDirs(
  system: System = SYSTEM,
  env: Env = process.env,
  home = homedir(),
): string[] {
  switch (system) {
    case 'windows':
      return [windowsUserFonts(env, home)]
    case 'mac':
      return [`${home}/Library/Fonts`, '/Library/Fonts']
    case 'linux':
      return systemFontDirs(system, env, home)
  }
}

const windowsUserFonts = (env: Env, home: string) =>
  win32.join(env.LOCALAPPDATA || win32.join(home, 'AppData', 'Local'), 'Microsoft', 'Windows', 'Fonts')

// Fonts that macOS fetches when a document first asks for them.
function downloadedMacFonts(assetsDir = '/System/Library/AssetsV2'): string[] {
  if (!existsSync(assetsDir)) return []
  return readdirSync(assetsDir)
    .filter(name => name.startsWith('com_apple_MobileAsset_Font'))
    .map(name => `${assetsDir}/${name}`)
}

/** How many folders deep fonts lie below those folders. */
export const systemFontDepth = (system: System = SYSTEM) => (system === 'linux' ? 6 : 3)

/** The families of captions for which no font was chosen, the preferred first. */
export function captionFamilies(language: 'zh' | 'en', system: System = SYSTEM): [string, ...string[]] {
  const zh = language === 'zh'
  switch (system) {
    case 'windows':
      return [zh ? 'Microsoft YaHei' : 'Arial']
    case 'mac':
      return [zh ? 'Hiragino Sans GB' : 'Helvetica Neue']
    case 'linux':
      return zh
        ? ['Noto Sans CJK SC', 'Source Han Sans SC', 'Droid Sans Fallback', 'WenQuanYi Zen Hei']
        : ['Liberation Sans', 'DejaVu Sans', 'Noto Sans']
  }
}

/** The font file of ffmpeg's text labels: the first that exists, else the last. Chinese titles need the first ones. */
export function labelFont(system: System, env: Env, exists: (file: string) => boolean): string {
  const files = labelFonts(system, env)
  return files.find(exists) ?? files.at(-1)!
}

function labelFonts(system: System, env: Env): string[] {
  switch (system) {
    case 'windows':
      return ['msyh.ttc', 'simsun.ttc', 'arial.ttf'].map(name => win32.join(windowsDir(env), 'Fonts', name))
    case 'mac':
      return [
        'Supplemental/Arial Unicode.ttf',
        'Hiragino Sans GB.ttc',
        'STHeiti Medium.ttc',
        'Supplemental/Arial.ttf',
      ].map(name => posix.join('/System/Library/Fonts', name))
    case 'linux':
      return [
        'opentype/noto/NotoSansCJK-Regular.ttc',
        'noto-cjk/NotoSansCJK-Regular.ttc',
        'google-noto-cjk/NotoSansCJK-Regular.ttc',
        'truetype/droid/DroidSansFallbackFull.ttf',
        'truetype/dejavu/DejaVuSans.ttf',
      ].map(name => posix.join('/usr/share/fonts', name))
  }
}

export const LABEL_FONT = labelFont(SYSTEM, process.env, existsSync)

// Files of a packaged copy: what outside programs run or read lies unpacked beside the application's archive.

const APP_ARCHIVE = 'app.pack'
const inArchive = new RegExp(`(^|[\\\\/])${APP_ARCHIVE.replace('.', '\\.')}([\\\\/])`)

export const unpacked = (path: string) => path.replace(inArchive, `$1${APP_ARCHIVE}.unpacked$2`)

/** The application's own native programs in an unpackaged copy. */
export const sourceBinDir = (appDir: string) =>
  join(appDir, 'desktop', 'native', 'bin', ...(IS_WINDOWS ? ['win32-x64'] : []))

const require = createRequire(import.meta.url)

/** The folder of an installed npm package, as a real folder that a bundler can read. */
export const packageDir = (name: string) => unpacked(dirname(require.resolve(`${name}/package.json`)))

// esbuild looks for its program inside the archive, where nothing can be run.
const bundlerDir = dirname(require.resolve('esbuild/package.json'))
if (!process.env.ESBUILD_BINARY_PATH && inArchive.test(bundlerDir + sep)) {
  const programPackage = `@esbuild/${process.platform}-${process.arch}`
  const program = IS_WINDOWS ? 'esbuild.exe' : 'bin/esbuild'
  process.env.ESBUILD_BINARY_PATH = unpacked(join(dirname(bundlerDir), programPackage, program))
}
