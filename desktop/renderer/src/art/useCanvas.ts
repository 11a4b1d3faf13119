import { useLayoutEffect, useRef } from 'react'
import { reducedMotion } from '../lib/motion'

export type Frame = {
  context: CanvasRenderingContext2D
  /** In pixels of the page. */
  width: number
  height: number
  /** Since the start. */
  seconds: number
  /** The member wants no motion. */
  still: boolean
  colour: string
}
/** Draws one frame on an empty canvas. Answers whether to go on. */
export type Paint = (frame: Frame) => boolean

const MOST_DENSE = 2

/**
 * Paints frame after frame for as long as `paint` wants to go on. A painting that has come to rest is done once more
 * when the component is drawn again or the canvas changes its size. With another `restart` the time begins anew.
 */
export function useCanvas(paint: Paint, colorOf = 'foreground', restart?: unknown) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const newest = useRef(paint)
  const wake = useRef(() => {})

  // biome-ignore lint/correctness/useExhaustiveDependencies: `restart` begins the time anew
  useLayoutEffect(() => {
    const element = canvas.current!
    const context = element.getContext('2d')
    if (!context) return
    const style = getComputedStyle(element)
    const still = reducedMotion()
    const startMs = performance.now()
    let request = 0

    const draw = () => {
      request = 0
      const { clientWidth: width, clientHeight: height } = element
      if (width === 0 || height === 0) return // its size wakes it again
      const dense = Math.min(MOST_DENSE, Math.max(1, devicePixelRatio))
      const pixels = { width: Math.round(width * dense), height: Math.round(height * dense) }
      if (element.width !== pixels.width || element.height !== pixels.height) Object.assign(element, pixels)
      context.setTransform(dense, 0, 0, dense, 0, 0)
      context.globalAlpha = 1
      context.clearRect(0, 0, width, height)
      const seconds = (performance.now() - startMs) / 1000
      const colour = style.getPropertyValue(`--${colorOf}`).trim()
      if (newest.current({ context, width, height, seconds, still, colour }))
        request = requestAnimationFrame(draw)
    }
    wake.current = () => {
      if (request === 0) draw()
    }
    const observer = new ResizeObserver(() => wake.current())
    observer.observe(element)
    return () => {
      observer.disconnect()
      cancelAnimationFrame(request)
      wake.current = () => {}
    }
  }, [colorOf, restart])

  useLayoutEffect(() => {
    newest.current = paint
    wake.current()
  })
  return canvas
}
