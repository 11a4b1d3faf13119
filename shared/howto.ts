/** The motions that the tutorial's effects can be given, by the element that moves. */
export const HOWTO_MOVES = {
  /** The effect of the whole picture moves: its elements become layers. */
  rise: { moving: 'E1', whole: true },
  roll: { moving: 'E6', whole: false },
} as const
export type HowtoMove = keyof typeof HOWTO_MOVES
export const isHowtoMove = (kind: unknown): kind is HowtoMove =>
  typeof kind === 'string' && Object.hasOwn(HOWTO_MOVES, kind)

/** An event of the page: the elements, by title, that the picture's screen is to show, and the one to pick. */
export const HOWTO_LOOK = 'lumaquill:howto-look'
export type HowtoLook = { picked: string; shown: string[] }
