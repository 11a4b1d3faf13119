/*
 * Feeds connectDevtools raw bytes through a stream in place of a browser and checks that one
 * oversized answer harms no other.
 */
import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { connectDevtools } from './devtools'

test('an answer that no string can hold fails its own call, and the next one arrives', async () => {
  const output = new PassThrough()
  const devtools = connectDevtools(new PassThrough(), output)
  const [large, next] = [devtools.send('Runtime.evaluate'), devtools.send('Runtime.evaluate')]
  output.write('{"id":1,"result":{"value":"')
  const much = Buffer.alloc(2 ** 24, 'x')
  // Writes 32 pieces of 16 MiB, 512 MiB in all, twice what MOST_BYTES lets through.
  for (let sent = 0; sent < 2 ** 29; sent += much.length) output.write(much)
  output.write('"}}\0{"id":2,"result":{"value":')
  output.write('"here"}}\0')
  await expect(large).rejects.toThrow('more than can be taken')
  expect(await next).toEqual({ value: 'here' })
})
