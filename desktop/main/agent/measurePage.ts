// The page in which an agent's measuring code runs. Addresses are relative, so that its rules hold wherever the shell
// serves it from.

const RULES = [
  "default-src 'none'",
  "script-src 'unsafe-inline' 'unsafe-eval'",
  "connect-src 'self'",
  "img-src 'self' blob: data:",
].join('; ')

/**
 * `__measure` reads the frames one after another, runs `code` as the body of an async function
 * that gets `frames` and `help`, and returns JSON text; a body that returns nothing gives "null".
 * The policy has to allow inline script and eval, because the script stands in the page and the
 * code arrives as a string. `px` counts from the corner of the frame's own picture, while `bbox`
 * adds `x0` and `y0`: with `x0` 100, matches in columns 3 to 5 give x 103 and w 3. All this is a
 * template literal, so a backslash, backtick or `${` is read by TypeScript first.
 */
export const MEASURE_PAGE = `<!doctype html>
<meta charset="utf-8">
<meta http-equiv="content-security-policy" content="${RULES}">
<script>
const AsyncFunction = (async () => {}).constructor

async function readFrame({ file, t, x0, y0 }) {
  const answer = await fetch(file)
  if (!answer.ok) throw new Error(file + ' is missing')
  const bitmap = await createImageBitmap(await answer.blob())
  const { width, height } = bitmap
  const canvas = new OffscreenCanvas(width, height)
  const pen = canvas.getContext('2d', { willReadFrequently: true })
  pen.drawImage(bitmap, 0, 0)
  bitmap.close()
  return { t, x0, y0, width, height, data: pen.getImageData(0, 0, width, height).data }
}

const help = {
  px({ width, data }, x, y) {
    const at = (Math.round(y) * width + Math.round(x)) * 4
    return [...data.slice(at, at + 4)]
  },
  near: (a, b, tolerance = 24) => [0, 1, 2].every(part => Math.abs(a[part] - b[part]) <= tolerance),
  bbox({ width, height, data, x0, y0 }, test) {
    let [left, top, right, bottom, count] = [width, height, -1, -1, 0]
    for (let y = 0; y < height; y++) {
      for (let x = 0; x < width; x++) {
        const at = (y * width + x) * 4
        if (!test(data[at], data[at + 1], data[at + 2], data[at + 3])) continue
        count++
        left = Math.min(left, x)
        right = Math.max(right, x)
        top = Math.min(top, y)
        bottom = y
      }
    }
    return count > 0 ? { x: x0 + left, y: y0 + top, w: right + 1 - left, h: bottom + 1 - top, count } : null
  },
  hex: color =>
    '#' + [0, 1, 2].map(part => color[part].toString(16).padStart(2, '0').toUpperCase()).join(''),
}

async function __measure(code, list) {
  const frames = []
  for (const item of list) frames.push(await readFrame(item))
  return JSON.stringify((await new AsyncFunction('frames', 'help', code)(frames, help)) ?? null)
}
</script>
`
