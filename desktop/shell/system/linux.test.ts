import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createSecrets } from '../secrets'
import { linux } from './linux'

let home = ''
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'home-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', '')
  vi.stubEnv('XDG_DATA_HOME', join(home, 'data'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})

describe.runIf(process.platform === 'linux')('Linux', () => {
  test('the trash keeps items of one name apart and knows where they came from', async () => {
    const item = join(home, 'Mein Film 100%.mp4')
    for (const text of ['one', 'two']) {
      writeFileSync(item, text)
      await linux.trash(item)
      expect(existsSync(item)).toBe(false)
    }
    const trash = join(home, 'data/Trash')
    const names = readdirSync(join(trash, 'files')).sort()
    expect(names.map(name => readFileSync(join(trash, 'files', name), 'utf8'))).toEqual(['one', 'two'])
    const info = readFileSync(join(trash, 'info', `${names[1]}.trashinfo`), 'utf8')
    expect(info).toMatch(
      /^\[Trash Info\]\nPath=\/.*\/Mein%20Film%20100%25\.mp4\nDeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\n$/,
    )
    await expect(linux.trash(item)).rejects.toThrow('no such file')
  })

  const otherVolume = '/dev/shm'
  const hasOther = existsSync(otherVolume) && statSync(otherVolume).dev !== statSync(tmpdir()).dev
  test.runIf(hasOther)('an item on another volume stays on it', async () => {
    const folder = mkdtempSync(join(otherVolume, 'lumaquill-'))
    const trash = join(otherVolume, `.Trash-${process.getuid!()}`)
    const name = `${folder.split('/').at(-1)}`
    await linux.trash(folder)
    const infoFile = join(trash, 'info', `${name}.trashinfo`)
    expect([existsSync(folder), existsSync(join(trash, 'files', name))]).toEqual([false, true])
    expect(readFileSync(infoFile, 'utf8')).toContain(`\nPath=${name}\n`)
    rmSync(join(trash, 'files', name), { recursive: true })
    rmSync(infoFile)
  })

  test('known folders follow the names that the member gave them', () => {
    mkdirSync(join(home, '.config'))
    writeFileSync(
      join(home, '.config/user-dirs.dirs'),
      '# comment\nXDG_VIDEOS_DIR="$HOME/Filme"\nXDG_DOWNLOAD_DIR="$HOME/"\n',
    )
    expect(linux.folder('videos', 'x')).toBe(join(home, 'Filme'))
    expect(linux.folder('downloads', 'x')).toBe(join(home, 'Downloads'))
  })

  test.each([
    [{ LANGUAGE: 'zh_CN:en', LANG: 'de_DE.UTF-8' }, ['zh-CN', 'en', 'de-DE']],
    [{ LANGUAGE: '', LC_ALL: 'C.UTF-8', LANG: 'fr_FR' }, ['en']],
  ])('languages of %o', (variables, languages) => {
    for (const name of ['LANGUAGE', 'LC_ALL', 'LC_MESSAGES', 'LANG']) vi.stubEnv(name, '')
    for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value)
    expect(linux.languages()).toEqual(languages)
  })

  test('a secret opens only with the key that its user alone can read', () => {
    const bytes = createSecrets(() => linux.secretKey(home)).encrypt('token 第一')
    expect(createSecrets(() => linux.secretKey(home)).decrypt(bytes)).toBe('token 第一')
    expect(statSync(join(home, 'secret.key')).mode & 0o777).toBe(0o600)
    const changed = Buffer.from(bytes)
    changed[changed.length - 1]! ^= 1
    expect(() => createSecrets(() => linux.secretKey(home)).decrypt(changed)).toThrow()
    rmSync(join(home, 'secret.key'))
    expect(() => createSecrets(() => linux.secretKey(home)).decrypt(bytes)).toThrow()
  })
})
