/*
 * Tries the Linux system functions on real files in a temporary home, which environment variables
 * make them use. The key tests call for the key again and again, first with no bus and then with a
 * small keyring server on a socket in that home. The server reads and writes with the same message
 * functions as the program, so these tests cover both sides of the format together. Elsewhere than
 * on Linux the whole group is skipped.
 */
import { once } from 'node:events'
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
import { createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createSecrets } from '../secrets'
import { ANSWER, type BusValue, readMessage, SIGNAL, writeMessage } from './busMessage'
import { linux } from './linux'

let home = ''
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'home-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', '')
  // The trash lies under this folder, so the tests never fill the one of whoever runs them.
  vi.stubEnv('XDG_DATA_HOME', join(home, 'data'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})

describe.runIf(process.platform === 'linux')('Linux', () => {
  test('the trash keeps items of one name apart and knows where they came from', async () => {
    const item = join(home, 'Mein Film 100%.mp4')
    // The second file has the same path as the first, so its info file finds the name taken and it
    // becomes "Mein Film 100%.mp4.2". Sorted, the shorter name comes first, which keeps the order
    // 'one', 'two'.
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
    // The loop has already moved the item away, so this is the case of a missing one.
    await expect(linux.trash(item)).rejects.toThrow('no such file')
  })

  const otherVolume = '/dev/shm'
  // Needs a folder on another device than the temporary one; without it there is no second volume
  // to try.
  const hasOther = existsSync(otherVolume) && statSync(otherVolume).dev !== statSync(tmpdir()).dev
  test.runIf(hasOther)('an item on another volume stays on it', async () => {
    const folder = mkdtempSync(join(otherVolume, 'lumaquill-'))
    const trash = join(otherVolume, `.Trash-${process.getuid!()}`)
    const name = `${folder.split('/').at(-1)}`
    await linux.trash(folder)
    const infoFile = join(trash, 'info', `${name}.trashinfo`)
    expect([existsSync(folder), existsSync(join(trash, 'files', name))]).toEqual([false, true])
    // Relative to the top of the volume, and the folder lies directly there, so only its name is
    // left.
    expect(readFileSync(infoFile, 'utf8')).toContain(`\nPath=${name}\n`)
    // The cleanup after each test removes only the home, and these two lie outside it.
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
    // "$HOME/" without its slash is the home itself, which counts as no folder, so the usual name
    // is used.
    expect(linux.folder('downloads', 'x')).toBe(join(home, 'Downloads'))
  })

  test.each([
    [{ LANGUAGE: 'zh_CN:en', LANG: 'de_DE.UTF-8' }, ['zh-CN', 'en', 'de-DE']],
    [{ LANGUAGE: '', LC_ALL: 'C.UTF-8', LANG: 'fr_FR' }, ['en']],
  ])('languages of %o', (variables, languages) => {
    // Clears what the machine itself has set, or its own language would mix into the result.
    for (const name of ['LANGUAGE', 'LC_ALL', 'LC_MESSAGES', 'LANG']) vi.stubEnv(name, '')
    for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value)
    expect(linux.languages()).toEqual(languages)
  })

  // Asks for the key anew each time, as a fresh start would. Two calls fit together only if the
  // key was kept in between.
  const secrets = async () => {
    const key = await linux.secretKey(home)
    return createSecrets(() => key)
  }
  const keyFile = () => join(home, 'secret.key')

  test('without a keyring a secret opens with a key that its user alone can read', async () => {
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '')
    const bytes = (await secrets()).encrypt('token 第一')
    expect((await secrets()).decrypt(bytes)).toBe('token 第一')
    expect(statSync(keyFile()).mode & 0o777).toBe(0o600)
    const changed = Buffer.from(bytes)
    // Flips one bit at the end: changed bytes have to fail, not open as some other text.
    changed[changed.length - 1]! ^= 1
    const { decrypt } = await secrets()
    expect(() => decrypt(changed)).toThrow()

    // An empty file has the wrong length for a key, so a new one replaces it. What the old key
    // encrypted is lost, but the call after that finds the new key again.
    writeFileSync(keyFile(), '') // as a full disk leaves it
    const anew = await secrets()
    expect(() => anew.decrypt(bytes)).toThrow()
    expect((await secrets()).decrypt(anew.encrypt('next'))).toBe('next')
  })

  test('a keyring takes over the key, and the folder alone opens nothing', async () => {
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '')
    // Made with the key in the file, before there is a keyring, so that it can show whether the
    // keyring takes that key or makes another.
    const bytes = (await secrets()).encrypt('token')
    const keyring = await startKeyring(join(home, 'bus'))
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${join(home, 'bus')},guid=0`)
    expect((await secrets()).decrypt(bytes)).toBe('token')
    expect(existsSync(keyFile())).toBe(false)
    // The file is gone by now, so this key can only come from the keyring.
    expect((await secrets()).decrypt(bytes)).toBe('token')
    keyring.close()
  })
})

/** A message bus with nobody on it but a locked keyring, whose member types the password when asked. */
async function startKeyring(address: string): Promise<Server> {
  // These two outlive a connection, as each request for the key connects anew.
  let isLocked = true
  let kept: BusValue | null = null
  // The answers by the name of the called member: first the type of the body, then its values.
  const answers: Record<string, (body: BusValue[]) => [type: string, ...body: BusValue[]]> = {
    Hello: () => ['s', ':1.1'],
    AddMatch: () => [''],
    OpenSession: () => ['vo', { type: 's', value: '' }, '/session'],
    // The item stands in the second list; the caller joins both lists, so it finds it there too.
    SearchItems: () => ['aoao', [], kept ? ['/item'] : []],
    ReadAlias: () => ['o', '/keyring'],
    // The path '/' means that no prompt is needed.
    Unlock: () => ['aoo', [], isLocked ? '/prompt' : '/'],
    Prompt: () => {
      isLocked = false
      return ['']
    },
    CreateItem: ([, secret]) => {
      // Makes the test fail if the caller stores a secret before the prompt has unlocked the
      // keyring.
      if (isLocked) throw new Error('locked')
      kept = secret!
      return ['oo', '/item', '/']
    },
    GetSecret: () => ['(oayays)', kept!],
  }
  const server = createServer(socket => {
    // The first data is the sign-in, which is text; messages follow only after it.
    socket.once('data', () => {
      socket.write('OK 0\r\n')
      let received: Buffer = Buffer.alloc(0)
      socket.on('data', data => {
        // The line that ends the sign-in is 7 bytes long and may come in one piece with the first
        // message.
        received = Buffer.concat([received, data.subarray(data.indexOf('BEGIN\r\n') === 0 ? 7 : 0)])
        // One piece of data may hold several messages or only part of one; what is not whole waits
        // for the next piece.
        for (let read = readMessage(received); read; read = readMessage(received)) {
          received = read.rest
          const { serial, fields, body } = read.message
          const [type, ...answer] = answers[String(fields.member)]!(body)
          socket.write(
            writeMessage({ kind: ANSWER, serial: 1, fields: { replyTo: serial, type }, body: answer }),
          )
          if (fields.member !== 'Prompt') continue
          // Follows the answer to the prompt. The first value, false, says that the member did not
          // dismiss it.
          const signal = { path: '/prompt', interface: 'x', member: 'Completed', type: 'bv' }
          const done = [false, { type: 'ao', value: ['/keyring'] }]
          socket.write(writeMessage({ kind: SIGNAL, serial: 1, fields: signal, body: done }))
        }
      })
    })
  })
  server.listen(address)
  // Without this wait a test could connect before the socket is there.
  await once(server, 'listening')
  return server
}
