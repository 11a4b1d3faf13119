// Draws many frames of an effect side by side, each small and with numbers of its own, so that one picture of the page
// shows them all.

import { Component, type ComponentType, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { AbsoluteFill } from '../../film/layers'
import { staticFile } from '../../film/staticFile'
import { Thumbnail } from '../../film/Thumbnail'
import { giveValues, type ValuePath } from './watchedValues'

type Cue = { start: number; end: number }
export type EffectModules = {
  Effect: ComponentType<{ cue: Cue }>
  FPS: number
  canvas: { width: number; height: number }
  cues: Cue[]
  loadFonts: (addressOf: (file: string) => string) => Promise<void>
}
/** The part of each frame that its cell shows, in pixels of the cell. */
type View = { top: number; height: number }

/** The frame counts from the cue's start, and is drawn so many pixels of the canvas further down. */
type Job = { frame: number; down?: number; values?: [ValuePath, number][] }

declare global {
  interface Window {
    __cells?: ReturnType<typeof showCells>
  }
}

const Frame = ({ Effect, cue }: { Effect: EffectModules['Effect']; cue: Cue }) => (
  <AbsoluteFill style={{ backgroundColor: 'transparent' }}>
    <Effect cue={cue} />
  </AbsoluteFill>
)

export function showCells(
  { Effect, FPS, canvas, cues, loadFonts }: EffectModules,
  { cellWidth, columns }: { cellWidth: number; columns: number },
) {
  const { width, height } = canvas
  const cellHeight = Math.round((cellWidth * height) / width)
  const stage = addBox({ position: 'absolute', left: '-20000px' })
  const grid = addBox({ display: 'grid', gridTemplateColumns: `repeat(${columns}, ${cellWidth}px)` })

  /** Answers the numbers that the frame was drawn with, or why it could not be. */
  function drawCell(
    cue: Cue,
    { frame, down = 0, values }: Job,
    view: View,
  ): ValuePath[] | { failed: string } {
    const frames = Math.max(1, Math.round(cue.end * FPS) - Math.round(cue.start * FPS))
    let failed: string | null = null
    giveValues(values)
    const box = document.createElement('div')
    stage.append(box)
    const root = createRoot(box)
    flushSync(() =>
      root.render(
        <Caught onError={error => (failed = String(error))}>
          <Thumbnail
            component={Frame}
            inputProps={{ Effect, cue }}
            durationInFrames={frames}
            fps={FPS}
            compositionWidth={width}
            compositionHeight={height}
            frameToDisplay={Math.min(frames - 1, Math.max(0, frame))}
          />
        </Caught>,
      ),
    )
    flushSync(() => {}) // lines that shrink to fit do so once they are laid out
    grid.append(copyOf(box.querySelector('.__remotion-player') ?? box, down, view))
    root.unmount()
    box.remove()
    const read = giveValues()
    return failed === null ? read : { failed }
  }

  function copyOf(drawing: Element, down: number, { top, height: rows }: View): HTMLElement {
    const cell = document.createElement('div')
    Object.assign(cell.style, { width: `${cellWidth}px`, height: `${rows}px`, overflow: 'hidden' })
    const layer = document.createElement('div')
    Object.assign(layer.style, {
      position: 'relative',
      width: `${width}px`,
      height: `${height}px`,
      top: `${-top}px`,
      transform: `scale(${cellWidth / width}) translateY(${down}px)`,
      transformOrigin: '0 0',
      textRendering: 'geometricPrecision', // else small letters grow in leaps
    })
    layer.append(...[...drawing.childNodes].map(node => node.cloneNode(true)))
    const painted = drawing.querySelectorAll('canvas')
    for (const [index, canvas] of layer.querySelectorAll('canvas').entries()) {
      const from = painted[index]!
      if (from.width > 0 && from.height > 0) canvas.getContext('2d')?.drawImage(from, 0, 0)
    }
    // A tree of its own: frames of one effect use the same ids and style rules, with other numbers in them.
    const rules = [...document.head.querySelectorAll('style')].map(style => style.cloneNode(true))
    cell.attachShadow({ mode: 'open' }).append(...rules, layer)
    return cell
  }

  return {
    /** Resolves once the page can draw. */
    ready: loadFonts(staticFile).then(() => ({ width, height, fps: FPS, cellHeight })),

    /** Resolves once all of them can be seen, in rows from the top left. */
    async draw(cueIndex: number, jobs: readonly Job[], view: View) {
      grid.replaceChildren()
      const answers = jobs.map(job => drawCell(cues[cueIndex]!, job, view))
      const pictures = [...grid.children].flatMap(cell => [
        ...cell.shadowRoot!.querySelectorAll<HTMLImageElement>('img, image'),
      ])
      await Promise.allSettled([document.fonts.ready, ...pictures.map(picture => picture.decode())])
      await new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))
      return answers
    },
  }
}

function addBox(style: Partial<CSSStyleDeclaration>): HTMLElement {
  const box = document.createElement('div')
  Object.assign(box.style, style)
  document.body.append(box)
  return box
}

type CaughtProps = { onError: (error: unknown) => void; children: ReactNode }

class Caught extends Component<CaughtProps, { failed: boolean }> {
  override state = { failed: false }
  static getDerivedStateFromError = () => ({ failed: true })
  override componentDidCatch(error: unknown) {
    this.props.onError(error)
  }
  override render() {
    return this.state.failed ? null : this.props.children
  }
}
