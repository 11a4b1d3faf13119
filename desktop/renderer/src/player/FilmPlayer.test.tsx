// @vitest-environment happy-dom

import { expect, test } from 'vitest'
import { control, pressKey, show } from '../state/testPage'
import { useFilmClock } from './clock'
import { FilmPlayer } from './FilmPlayer'

/**
 * No video is needed here: `drawn` alone makes the player playable, and the clock runs by itself.
 */
const Player = () => (
  <FilmPlayer
    clock={useFilmClock(30)}
    panes={[{ id: 'effect', layers: [], drawn: true }]}
    uiId="film"
    ratio={1}
  />
)

test('Space that is held down starts or stops the film once, and never scrolls the page', async () => {
  await show(<Player />)
  const offered: (string | null)[] = []
  // Two presses, each followed by repeats. The first starts the film, the second stops it, and the
  // repeats leave the label as it was, yet their default is prevented too.
  for (const repeat of [false, true, true, false, true]) {
    const event = await pressKey(document.body, ' ', { code: 'Space', repeat })
    expect(event.defaultPrevented).toBe(true)
    offered.push(control('film-toggle').getAttribute('aria-label'))
  }
  expect(offered).toEqual(['Pause', 'Pause', 'Pause', 'Play', 'Play'])
})
