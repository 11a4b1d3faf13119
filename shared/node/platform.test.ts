/*
 * Checks which paths, fonts, shells and programs are chosen for each operating system. The
 * choosing functions take the system, environment or file check as arguments, so cases for one
 * system can run on another.
 */
import { expect, test } from 'vitest'
import {
  appDataDir,
  commandShell,
  labelFont,
  packageDir,
  speechProgram,
  unpacked,
  windowsDir,
} from './platform'

test.each([
  { env: { WINDIR: 'D:\\Win', SystemRoot: 'E:\\Root' }, dir: 'D:\\Win' },
  { env: { SystemRoot: 'E:\\Root' }, dir: 'E:\\Root' },
  { env: {}, dir: 'C:\\Windows' },
])('Windows folder $dir', ({ env, dir }) => expect(windowsDir(env)).toBe(dir))

test.each([
  { system: 'mac', has: 'Hiragino', font: '/System/Library/Fonts/Hiragino Sans GB.ttc' },
  { system: 'mac', has: 'nothing', font: '/System/Library/Fonts/Supplemental/Arial.ttf' },
  { system: 'windows', has: 'simsun', font: 'C:\\Windows\\Fonts\\simsun.ttc' },
  { system: 'linux', has: 'NotoSansCJK', font: '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc' },
] as const)('label font on $system with $has', ({ system, has, font }) => {
  // When no candidate exists the last one is answered all the same: Arial.ttf on the Mac.
  expect(labelFont(system, {}, file => file.includes(has))).toBe(font)
})

// Windows paths are joined by win32 rules on whatever system this runs, so the home /me comes out
// as \me. The Mac ignores XDG_CONFIG_HOME.
test.each([
  { system: 'windows', env: { APPDATA: 'D:\\Data' }, dir: 'D:\\Data' },
  { system: 'windows', env: {}, dir: '\\me\\AppData\\Roaming' },
  { system: 'mac', env: { XDG_CONFIG_HOME: '/other' }, dir: '/me/Library/Application Support' },
  { system: 'linux', env: { XDG_CONFIG_HOME: '/other' }, dir: '/other' },
  { system: 'linux', env: {}, dir: '/me/.config' },
] as const)('applications keep their data in $dir on $system', ({ system, env, dir }) => {
  expect(appDataDir(system, env, '/me')).toBe(dir)
})

test('only the first archive in a path is replaced by its unpacked files', () => {
  expect(unpacked('/opt/app.pack/bin/app.pack/x')).toBe('/opt/app.pack.unpacked/bin/app.pack/x')
  expect(unpacked('C:\\app.pack\\bin')).toBe('C:\\app.pack.unpacked\\bin')
  // The archive's name must fill a whole path segment; my-app.packed has extra letters on both
  // sides and stays as it is.
  expect(unpacked('/opt/my-app.packed/x')).toBe('/opt/my-app.packed/x')
  expect(packageDir('react')).toMatch(/node_modules.react$/)
})

// Only a path ending in zsh or bash is kept, so fish gives way to the system's default.
test('a shell that cannot run our command lines is replaced', () => {
  expect(commandShell('linux', { SHELL: '/usr/bin/fish' })).toBe('/bin/bash')
  expect(commandShell('mac', { SHELL: '/usr/local/bin/zsh' })).toBe('/usr/local/bin/zsh')
})

// On the Mac both arm64 and a release of at least 25 are needed: 24.6.0 is parsed as 24 and gives
// null.
test.each([
  { system: 'mac', arch: 'arm64', release: '25.0.0', program: '/bin/lumaquill-speech' },
  { system: 'mac', arch: 'arm64', release: '24.6.0', program: null },
  { system: 'mac', arch: 'x64', release: '25.0.0', program: null },
  { system: 'linux', arch: 'x64', release: '6.1.0', program: '/core/linuxSpeech.js' },
  { system: 'windows', arch: 'x64', release: '10.0.26100', program: null },
] as const)('speech program on $system $release $arch: $program', ({ program, ...host }) => {
  const dirs = { binDir: '/bin', coreDir: '/core' }
  expect(speechProgram(dirs, { ...host, path: '/usr/bin:/x' }, () => true)).toBe(program)
  // Finding no file turns each of these hosts into null, also those that had a program above.
  expect(speechProgram(dirs, { ...host, path: '/usr/bin:/x' }, () => false)).toBe(null)
})
