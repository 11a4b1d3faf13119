/** How much lighter or darker each pixel is than what lies around it. Letters are, whatever they stand on. */
export function standingOut(light: Uint8Array, width: number, height: number, aroundPx: number): Int8Array {
  // Each entry totals the light above and to the left of it. The extra row and column of zeros
  // spare windows at the border a special case.
  const sums = new Uint32Array((width + 1) * (height + 1))
  for (let y = 0; y < height; y++) {
    let row = 0
    for (let x = 0; x < width; x++) {
      row += light[y * width + x]!
      sums[(y + 1) * (width + 1) + x + 1] = sums[y * (width + 1) + x + 1]! + row
    }
  }
  const values = new Int8Array(width * height)
  for (let y = 0; y < height; y++) {
    // Cut at the border: in a corner, aroundPx 1 averages 2 by 2 pixels.
    const [top, bottom] = [Math.max(0, y - aroundPx), Math.min(height, y + aroundPx + 1)]
    for (let x = 0; x < width; x++) {
      const [left, right] = [Math.max(0, x - aroundPx), Math.min(width, x + aroundPx + 1)]
      const below = sums[bottom * (width + 1) + right]! - sums[bottom * (width + 1) + left]!
      const above = sums[top * (width + 1) + right]! - sums[top * (width + 1) + left]!
      const mean = (below - above) / ((bottom - top) * (right - left))
      // Limited first, as Int8Array would wrap 200 to -56.
      values[y * width + x] = Math.max(-127, Math.min(127, light[y * width + x]! - mean))
    }
  }
  return values
}
