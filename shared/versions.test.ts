/*
 * Pins how a version is shortened for display and how two are ordered: by numeric parts, so 1.10
 * is above 1.9.2, with a missing part equal to 0.
 */
import { expect, test } from 'vitest'
import { isOlder, shortVersion } from './versions'

test.each([
  ['2.3.0', '2.3'],
  ['2.3.1', '2.3.1'],
  ['2.3.0-beta', '2.3.0-beta'],
])('version %s is shown as %s', (version, shown) => expect(shortVersion(version)).toBe(shown))

test.each([
  { version: '1.9.2', than: '1.10', older: true },
  { version: '1.10', than: '1.9.2', older: false },
  { version: '2.0', than: '2.0.0', older: false },
  { version: '2', than: '2.0.1', older: true },
])('$version is older than $than: $older', ({ version, than, older }) =>
  expect(isOlder(version, than)).toBe(older),
)
