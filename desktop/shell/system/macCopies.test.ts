/*
 * Checks, with fixed texts and without asking the system, how a bundle's path is found and when a
 * signature counts as one.
 */
import { expect, test } from 'vitest'
import { bundleOf, signedTeam } from './macCopies'

test('a bundle is where its program lies', () => {
  expect(bundleOf('/Applications/Lumaquill.app/Contents/MacOS/Lumaquill')).toBe('/Applications/Lumaquill.app')
  expect(bundleOf('/usr/local/bin/node')).toBeNull()
})

// As the system describes bundles, on its error stream.
test.each([
  {
    who: 'a maker',
    authority: 'Developer ID Application: Lumaquill (AB12CD34EF)',
    team: 'TeamIdentifier=AB12CD34EF',
  },
  { who: 'a developer for their own Mac', authority: 'Apple Development: Ada (XY98ZW76UV)', team: null },
])('signed by $who', ({ authority, team }) => {
  const description = `Identifier=lumaquill\nAuthority=${authority}\nAuthority=Apple Root CA\nTeamIdentifier=AB12CD34EF\n`
  // Both descriptions hold the same team line, so the null of the second case comes from its
  // authority alone.
  expect(signedTeam(description)).toBe(team)
})
