// Where the guide's panel may stand, counted in px from the right and bottom edges of the window.

export type Place = { right: number; bottom: number }
export const MARGIN = 8
const CLEAR = 16

type Size = { width: number; height: number }

export const within = ({ right, bottom }: Place, { width, height }: Size): Place => ({
  right: Math.min(Math.max(right, MARGIN), Math.max(MARGIN, innerWidth - width - MARGIN)),
  bottom: Math.min(Math.max(bottom, MARGIN), Math.max(MARGIN, innerHeight - height - MARGIN)),
})

function isClear(place: Place, size: Size, at: DOMRect): boolean {
  const right = innerWidth - place.right
  const bottom = innerHeight - place.bottom
  return (
    right + CLEAR <= at.left ||
    right - size.width >= at.right + CLEAR ||
    bottom + CLEAR <= at.top ||
    bottom - size.height >= at.bottom + CLEAR
  )
}

/** The places on each side of the control that lie in the window, the best first. */
const placesAround = (place: Place, size: Size, at: DOMRect): Place[] =>
  [
    { ...place, right: innerWidth - at.left + CLEAR },
    { ...place, bottom: innerHeight - at.top + CLEAR },
    { ...place, bottom: innerHeight - at.bottom - CLEAR - size.height },
    { ...place, right: innerWidth - at.right - CLEAR - size.width },
  ].filter(side => {
    const { right, bottom } = within(side, size)
    return right === side.right && bottom === side.bottom
  })

/** A place clear of all boxes, as near to home as there is one; where there is none, clear of the last. */
export function besideAll(place: Place, size: Size, boxes: DOMRect[]): Place {
  const besides = (from: Place) => boxes.flatMap(at => placesAround(from, size, at))
  const sides = besides(place)
  const places = [place, ...sides, ...sides.flatMap(besides)]
  const clearOf = (some: DOMRect[]) => places.find(one => some.every(at => isClear(one, size, at)))
  return clearOf(boxes) ?? clearOf(boxes.slice(-1)) ?? place
}
