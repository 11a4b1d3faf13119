/*
 * Pins how many makes may run at once and which tasks may start beside those already running.
 */
import { expect, test } from 'vitest'
import { makesFor, room } from './room'

// One processor gives floor(1/3) = 0, raised to 1 and so 4 makes; 12 would give 16, cut to 8.
test.each([
  { processors: 1, makes: 4 },
  { processors: 8, makes: 8 },
  { processors: 12, makes: 8 },
])('$processors processors: $makes makes at once', ({ processors, makes }) => {
  expect(makesFor(processors)).toBe(makes)
})

test.each([
  { kind: 'project-mp4', running: [], fits: true },
  { kind: 'project-mp4', running: [{ kind: 'effect-make', way: 'api' as const }], fits: true },
  { kind: 'project-mp4', running: [{ kind: 'effects' }], fits: false },
  {
    kind: 'effect-make',
    running: [{ kind: 'effects' }, { kind: 'effect-make', way: 'api' as const }],
    fits: true,
  },
  { kind: 'effect-make', running: [{ kind: 'effect-make', way: 'claude-code' as const }], fits: false },
  {
    kind: 'effect-make',
    running: Array.from({ length: 2 }, () => ({ kind: 'effect-make', way: 'api' as const })),
    fits: false,
  },
])('$kind beside $running.length running: $fits', ({ kind, running, fits }) => {
  // The limit of 2 is passed in so that the result does not depend on this machine's processors.
  expect(room(kind, running, 'api', 2)).toBe(fits)
})
