/*
 * Finds a program that can draw pages, with or without a window, and decides where its profile may
 * lie. A browser named in the environment wins; otherwise the search path and then the usual
 * install places are tried, and every candidate passes through runnable, which turns anything
 * unusable into null. Snaps are told apart because they come last in the choice and need a profile
 * folder elsewhere.
 */
import { createHash } from 'node:crypto'
import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, join } from 'node:path'

/**
 * In order of preference, as findBrowser takes the first that fits.
 */
const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'brave-browser',
]

/** The Chromium-family browser that draws our windows. */
export function findBrowser(): string {
  const wanted = process.env.LUMAQUILL_BROWSER
  // A name that leads nowhere is an error; falling back to another browser would hide the mistake.
  if (wanted) {
    const found = isAbsolute(wanted) ? runnable(wanted) : onPath(wanted)
    if (found) return found
    throw new Error(`LUMAQUILL_BROWSER names "${wanted}", which is no program here`)
  }
  const found = [...NAMES.map(onPath), ...usualPlaces().map(runnable)].filter(file => file !== null)
  // A snap is taken only if nothing else was found, even when it comes earlier in the list.
  const best = found.find(file => !isSnap(file)) ?? found[0]
  if (best) return best
  throw new Error(
    'Lumaquill draws its window with Chromium, Chrome or Edge, and found none of them. Install one, or name its program in LUMAQUILL_BROWSER.',
  )
}

// Ubuntu's Chromium lives in a snap, which may not write to hidden folders of the home: its own is open to it.
const isSnap = (program: string) =>
  process.platform === 'linux' &&
  (realpathSync(program) === '/usr/bin/snap' ||
    (statSync(program).size < 10_000 && readFileSync(program, 'latin1').includes('/snap/bin/')))

/** Where a browser can keep the profile that we would put into this folder. */
export const profileDirOf = (program: string, dir: string) =>
  isSnap(program)
    ? join(homedir(), 'snap/chromium/common', createHash('sha256').update(dir).digest('hex').slice(0, 16))
    : dir

/** Draws pages without a window; the small build made for that is faster than the whole browser. */
export function findHeadlessBrowser(): { program: string; flags: string[] } {
  const small = onPath('chromium-headless-shell') ?? onPath('chrome-headless-shell')
  return small ? { program: small, flags: [] } : { program: findBrowser(), flags: ['--headless=new'] }
}

export function onPath(name: string): string | null {
  // On Windows both endings are tried in one folder before the next folder's turn.
  const endings = process.platform === 'win32' ? ['.exe', '.cmd'] : ['']
  const dirs = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  return first(dirs.flatMap(dir => endings.map(ending => () => runnable(join(dir, name + ending)))))
}

function usualPlaces(): string[] {
  if (process.platform === 'darwin') {
    const apps = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser']
    // Apps for the whole machine come before those in the home, giving eight candidates.
    return ['/', homedir()].flatMap(root =>
      apps.map(app => join(root, 'Applications', `${app}.app`, 'Contents/MacOS', app)),
    )
  }
  if (process.platform === 'win32') {
    const { ProgramFiles, LOCALAPPDATA } = process.env
    const roots = [ProgramFiles, process.env['ProgramFiles(x86)'], LOCALAPPDATA].filter(
      root => root !== undefined,
    )
    const programs = ['Google/Chrome/Application/chrome.exe', 'Chromium/Application/chrome.exe']
    return roots.flatMap(root =>
      [...programs, 'Microsoft/Edge/Application/msedge.exe'].map(file => join(root, file)),
    )
  }
  return ['/opt/google/chrome/chrome', '/snap/bin/chromium']
}

function runnable(file: string): string | null {
  try {
    accessSync(file, constants.X_OK)
    // Folders can carry the execute right too, so the right alone does not make a program.
    return statSync(file).isFile() ? file : null
  } catch {
    return null
  }
}

/**
 * Takes functions, not results, so the disk is left alone after the first hit.
 */
function first(tries: (() => string | null)[]): string | null {
  for (const attempt of tries) {
    const found = attempt()
    if (found) return found
  }
  return null
}
