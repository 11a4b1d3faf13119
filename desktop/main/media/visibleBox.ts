/** The smallest box around all pixels of an RGBA picture whose alpha is above the limit; null when there is none. */
export function visibleBox(data: Uint8Array, width: number, height: number, alphaLimit: number) {
  let [left, top, right, bottom] = [width, height, -1, -1]
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (data[(y * width + x) * 4 + 3]! <= alphaLimit) continue
      if (x < left) left = x
      if (x > right) right = x
      if (y < top) top = y
      bottom = y
    }
  }
  return right < 0 ? null : { x: left, y: top, width: right + 1 - left, height: bottom + 1 - top }
}
