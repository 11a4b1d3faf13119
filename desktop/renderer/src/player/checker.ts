// Transparent effects show as transparent on these.
import type { CSSProperties } from 'react'

const checker = (base: string, squares: string, squarePx: number): CSSProperties => ({
  backgroundColor: base,
  backgroundImage: `conic-gradient(${squares} 25%, transparent 0 50%, ${squares} 0 75%, transparent 0)`,
  backgroundSize: `${squarePx * 2}px ${squarePx * 2}px`,
})

export const FILM_CHECKER = checker('#3a3a40', '#5a5a62', 10)
/** Pieces of a picture may be white as well as black. */
export const PICTURE_CHECKER = checker('#8b8b92', '#9c9ca3', 10)
export const CARD_CHECKER = checker('#37373d', '#44444b', 7)
