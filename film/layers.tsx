/*
 * Places children in time by giving them their own frame and length through the two contexts.
 * Sequence does the real work: it shifts the frame, cuts the length to what the parent has left
 * and draws nothing outside that span. Series and Loop only work out a start and hand over to it,
 * while Freeze replaces the frame alone. Since each layer reads the nearest contexts, they can be
 * nested freely.
 */
import {
  Children,
  type ComponentProps,
  type CSSProperties,
  Fragment,
  isValidElement,
  type ReactNode,
  useMemo,
} from 'react'
import { Frame, useCurrentFrame, useVideoConfig, Video } from './frame'

const FILL: CSSProperties = {
  position: 'absolute',
  top: 0,
  left: 0,
  right: 0,
  bottom: 0,
  width: '100%',
  height: '100%',
  display: 'flex',
  flexDirection: 'column',
}

/**
 * The style is taken out of the rest and merged, so a caller can override single properties
 * without losing the others.
 */
export function AbsoluteFill({ style, ...rest }: ComponentProps<'div'>) {
  return <div style={{ ...FILL, ...style }} {...rest} />
}

export const Img = (props: ComponentProps<'img'>) => <img alt="" {...props} />

type LayerProps = {
  /** "none" draws the children without a layer of their own. */
  layout?: 'absolute-fill' | 'none'
  name?: string
  style?: CSSProperties
  className?: string
  children?: ReactNode
}

type SequenceProps = LayerProps & { from?: number; durationInFrames?: number }

/** Draws its children for a part of the time, and lets them count their frames from its own start. */
export function Sequence({ from = 0, durationInFrames = Number.POSITIVE_INFINITY, ...layer }: SequenceProps) {
  const frame = useCurrentFrame() - from
  const { width, height, fps, durationInFrames: parentFrames } = useVideoConfig()
  // From 5 with 10 frames in a parent of 12 leaves 7. A start past the parent's end gives 0, and
  // then nothing is drawn.
  const frames = Math.max(0, Math.min(durationInFrames, parentFrames - from))
  // The same object is kept while its values last, so readers of the context are not redrawn for
  // it. As a hook it must stay above the early return.
  const video = useMemo(
    () => ({ width, height, fps, durationInFrames: frames }),
    [width, height, fps, frames],
  )
  if (frame < 0 || frame >= frames) return null
  return (
    <Video.Provider value={video}>
      <Frame.Provider value={frame}>
        <Layer {...layer} />
      </Frame.Provider>
    </Video.Provider>
  )
}

function Layer({ layout = 'absolute-fill', style, className, children }: LayerProps) {
  if (layout === 'none') return children
  return (
    <AbsoluteFill style={style} className={className}>
      {children}
    </AbsoluteFill>
  )
}

type SeriesItemProps = LayerProps & { durationInFrames: number; offset?: number }

/**
 * Only a marker: Series reads its props and draws a Sequence in its place, so this body runs only
 * when it stands elsewhere.
 */
function SeriesItem(_: SeriesItemProps): ReactNode {
  throw new Error('<Series.Sequence> works only directly inside <Series>')
}

/** Sequences one after another; an offset moves one and all that follow it. */
export function Series({ children }: { children?: ReactNode }) {
  let from = 0
  return itemsOf(children).map(({ key, props: { offset = 0, ...item } }) => {
    // After 6 frames an offset of -1 starts the next item at 5. The sum goes on from that start,
    // which is how later items move along.
    const start = from + offset
    from = start + item.durationInFrames
    return <Sequence key={key} {...item} from={start} />
  })
}
Series.Sequence = SeriesItem

/**
 * Looks into fragments at any depth. Empty children and bare text are passed over, while any other
 * element is an error.
 */
function itemsOf(children: ReactNode): { key: string | null; props: SeriesItemProps }[] {
  return Children.toArray(children).flatMap(child => {
    if (!isValidElement<SeriesItemProps>(child)) return []
    if (child.type === Fragment) return itemsOf(child.props.children)
    if (child.type !== SeriesItem) throw new Error('<Series> takes only <Series.Sequence> children')
    return [{ key: child.key, props: child.props }]
  })
}

type LoopProps = LayerProps & { durationInFrames: number; times?: number }

export function Loop({ durationInFrames, times = Number.POSITIVE_INFINITY, ...layer }: LoopProps) {
  // Frame 5 with a length of 4 is round 1, which starts at 4, so the children see frame 1.
  const round = Math.floor(useCurrentFrame() / durationInFrames)
  // The negation also catches NaN.
  if (!(durationInFrames > 0)) throw new Error('<Loop> needs a durationInFrames above 0')
  if (round < 0 || round >= times) return null
  return <Sequence {...layer} from={round * durationInFrames} durationInFrames={durationInFrames} />
}

type FreezeProps = { frame: number; active?: boolean | ((frame: number) => boolean); children?: ReactNode }

/**
 * The length and rate stay those of the surroundings. A function decides by the running frame, not
 * by the frozen one.
 */
export function Freeze({ frame, active = true, children }: FreezeProps) {
  const now = useCurrentFrame()
  const frozen = typeof active === 'function' ? active(now) : active
  return <Frame.Provider value={frozen ? frame : now}>{children}</Frame.Provider>
}
