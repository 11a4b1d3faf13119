// The programs that Lumaquill runs and that npm does not bring: installed through the system's package manager
// where that works without asking, else named in one command to copy.

import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { findBrowser, onPath } from '../desktop/shell/chromium/findBrowser'
import { labelFont, SYSTEM } from '../shared/node/platform'

type Need = {
  name: string
  isHere: () => boolean
  /** Those that a distribution does not know are left out. */
  packages: Partial<Record<Manager, string[]>>
  /** Nothing but a convenience fails without it: it is installed where that is easy and never asked for. */
  optional?: true
}
type Manager = keyof typeof managers

// Every command installs without questions.
const managers = {
  'apt-get': {
    asRoot: true,
    install: ['install', '-y', '--no-install-recommends'],
    refresh: ['update', '-q'],
  },
  dnf: { asRoot: true, install: ['install', '-y'] },
  pacman: { asRoot: true, install: ['-S', '--needed', '--noconfirm'], refresh: ['-Sy'] },
  brew: { asRoot: false, install: ['install'] },
  winget: {
    asRoot: false,
    install: ['install', '--accept-package-agreements', '--accept-source-agreements'],
  },
} satisfies Record<string, { asRoot: boolean; install: string[]; refresh?: string[] }>

const ffmpeg: Need = {
  name: 'ffmpeg',
  isHere: () => onPath('ffmpeg') !== null && onPath('ffprobe') !== null,
  packages: {
    'apt-get': ['ffmpeg'],
    dnf: ['ffmpeg-free'],
    pacman: ['ffmpeg'],
    brew: ['ffmpeg'],
    winget: ['Gyan.FFmpeg'],
  },
}

const needs: Need[] = [
  ffmpeg,
  {
    name: 'a Chromium browser',
    isHere: hasBrowser,
    packages: {
      // Ubuntu has another name for it. The headless shell draws effects faster than the full browser; only Debian
      // has it.
      'apt-get': ['chromium', 'chromium-browser', 'chromium-sandbox', 'chromium-headless-shell'],
      dnf: ['chromium'],
      pacman: ['chromium'],
      brew: ['google-chrome'],
      winget: ['Google.Chrome'],
    },
  },
  {
    name: 'fonts for English and Chinese titles',
    isHere() {
      const font = labelFont(SYSTEM, process.env, existsSync)
      return SYSTEM !== 'linux' || (existsSync(font) && /CJK|Droid/.test(font))
    },
    packages: {
      'apt-get': ['fonts-noto-cjk', 'fonts-liberation'],
      dnf: ['google-noto-sans-cjk-fonts', 'liberation-fonts'],
      pacman: ['noto-fonts-cjk', 'ttf-liberation'],
    },
  },
  {
    // Elsewhere speech is recognised by a model of half a gigabyte that has to be fetched first.
    name: 'speech recognition',
    isHere: () => SYSTEM !== 'linux' || onPath('pocketsphinx_continuous') !== null,
    packages: { 'apt-get': ['pocketsphinx', 'pocketsphinx-en-us'] },
    optional: true,
  },
]

const screen: Need = {
  name: 'a screen for the tests',
  isHere: () => SYSTEM !== 'linux' || onPath('Xvfb') !== null,
  packages: { 'apt-get': ['xvfb'], dnf: ['xorg-x11-server-Xvfb'], pacman: ['xorg-server-xvfb'] },
  optional: true,
}

export function installPrograms({ forTests }: { forTests: boolean }) {
  const manager = (Object.keys(managers) as Manager[]).find(onPath)
  installMissing(manager, { forTests })
  if (hasX264()) return
  console.error(withoutX264(manager))
  // A member can still find and make effects; the tests cannot even draw their clips.
  if (forTests) process.exit(1)
}

function hasX264(): boolean {
  const { stdout } = spawnSync('ffmpeg', ['-v', 'error', '-encoders'], { encoding: 'utf8' })
  return /\blibx264\b/.test(stdout ?? '')
}

// Never put right without asking: it takes another ffmpeg's place, on Fedora from a source that the member has to trust.
function withoutX264(manager: Manager | undefined): string {
  const advice =
    manager === 'dnf'
      ? 'Enable the RPM Fusion repository, then run:\n\n  sudo dnf swap ffmpeg-free ffmpeg --allowerasing'
      : `Please install an ffmpeg with libx264${manager ? `, such as ${manager}'s "${ffmpeg.packages[manager]}",` : ''} and put it first on the PATH.`
  return [
    `${onPath('ffmpeg')} was built without libx264.`,
    'MP4 exports, the demo and the tests need it, and so do videos that the browser cannot play itself.',
    `${advice}\n`,
  ].join('\n')
}

function installMissing(manager: Manager | undefined, { forTests }: { forTests: boolean }) {
  const absent = [...needs, ...(forTests ? [screen] : [])].filter(need => !need.isHere())
  const isEasy = (need: Need) => manager && rootPrefix() && knownPackages(need, manager).length > 0
  const missing = absent.every(need => need.optional) ? absent.filter(isEasy) : absent
  if (missing.length === 0) return
  const names = missing.map(need => need.name).join(', ')
  if (!manager) throw new Error(`Lumaquill needs ${names}. Please install them, then start again.`)

  const { install, asRoot, ...more } = managers[manager]
  const refresh =
    'refresh' in more && missing.some(need => !need.optional) ? [manager, ...more.refresh] : null
  const installing = () => [manager, ...install, ...missing.flatMap(need => knownPackages(need, manager))]
  const root = asRoot ? rootPrefix() : []
  if (root) {
    console.log(`Installing ${names} with ${manager} …`)
    if (refresh) run([...root, ...refresh])
    run([...root, ...installing()])
  }
  const still = missing.filter(need => !need.optional && !need.isHere())
  if (still.length === 0) return
  const command = [...(refresh ? [refresh] : []), installing()]
    .map(words => [...(asRoot ? ['sudo'] : []), ...words].join(' '))
    .join(' && ')
  console.error(`Lumaquill needs ${still.map(need => need.name).join(', ')}. Please run:\n\n  ${command}\n`)
  process.exit(1)
}

function knownPackages({ packages, optional }: Need, manager: Manager): string[] {
  const names = packages[manager] ?? []
  if (manager !== 'apt-get') return names
  // A system that never fetched its package lists knows only what it has.
  const hasLists = readdirSync('/var/lib/apt/lists').some(name => name.includes('_Packages'))
  return hasLists ? names.filter(isKnownToApt) : names.slice(0, optional ? 0 : 1)
}

function hasBrowser(): boolean {
  try {
    return findBrowser() !== ''
  } catch {
    return false
  }
}

/** What to put before a command that needs root; null when that would ask for a password. */
function rootPrefix(): string[] | null {
  if (process.getuid?.() === 0) return []
  const sudo = onPath('sudo') !== null && spawnSync('sudo', ['-n', 'true'], { stdio: 'ignore' }).status === 0
  return sudo ? ['sudo', '-n'] : null
}

function isKnownToApt(name: string): boolean {
  const { status, stdout } = spawnSync('apt-cache', ['show', name], { stdio: ['ignore', 'pipe', 'ignore'] })
  return status === 0 && stdout.length > 0
}

function run([program, ...args]: string[]) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  spawnSync(program!, args, { stdio: ['ignore', 'ignore', 'inherit'], env })
}
