// The pictures that the mosaics are made of. Their colours are read once for each grid: drawing a cell as one pixel of
// a picture takes several times as long as filling it with a colour.
import { useEffect, useRef, useState } from 'react'
import { ryAddress } from '../state/bridge'
import type { Grid } from './mosaic'

function loadPicture(src: string, readable = true): Promise<HTMLImageElement | null> {
  return new Promise(resolve => {
    const picture = new Image()
    if (readable) picture.crossOrigin = 'anonymous'
    picture.onload = () => resolve(picture.naturalWidth > 0 ? picture : null)
    picture.onerror = () => resolve(readable ? loadPicture(src, false) : null)
    picture.src = ryAddress(src)
  })
}

/** Those of the pictures that have loaded, in their order. Each is loaded once; broken ones are left out. */
export function usePictures(sources: readonly string[]): HTMLImageElement[] {
  const [loaded, setLoaded] = useState<ReadonlyMap<string, HTMLImageElement>>(new Map())
  const asked = useRef(new Set<string>())
  useEffect(() => {
    for (const src of sources) {
      if (asked.current.has(src)) continue
      asked.current.add(src)
      void loadPicture(src).then(picture => {
        if (picture) setLoaded(now => new Map(now).set(src, picture))
      })
    }
  })
  return sources.flatMap(src => loaded.get(src) ?? [])
}

/** Fills a box with the picture's colour at one place of the grid. */
export type Cells = (
  context: CanvasRenderingContext2D,
  column: number,
  row: number,
  x: number,
  y: number,
  width: number,
  height: number,
) => void

export function cellsOf(picture: HTMLImageElement, { columns, rows }: Grid): Cells {
  const small = document.createElement('canvas')
  small.width = columns
  small.height = rows
  const reader = small.getContext('2d', { willReadFrequently: true })!
  reader.imageSmoothingQuality = 'high'
  reader.drawImage(picture, 0, 0, columns, rows)
  let pixels: Uint8ClampedArray
  try {
    pixels = reader.getImageData(0, 0, columns, rows).data
  } catch {
    // The picture may be shown but not read.
    return (context, column, row, x, y, width, height) => {
      context.imageSmoothingEnabled = false
      context.drawImage(small, column, row, 1, 1, x, y, width, height)
    }
  }
  const colours: string[] = []
  return (context, column, row, x, y, width, height) => {
    const index = row * columns + column
    let colour = colours[index]
    if (colour === undefined) {
      const [red, green, blue, alpha] = pixels.subarray(index * 4, index * 4 + 4)
      colour = colours[index] = `rgb(${red} ${green} ${blue} / ${alpha! / 255})`
    }
    context.fillStyle = colour
    context.fillRect(x, y, width, height)
  }
}
