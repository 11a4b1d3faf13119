import {
  Component,
  type ComponentType,
  type CSSProperties,
  createElement,
  type ReactNode,
  type Ref,
  Suspense,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import { Controls } from './Controls'
import { continueRender, delayRender } from './delayRender'
import { createPlayhead, type PlayerRef } from './playhead'
import { type Composition, Screen } from './Screen'

export type PlayerProps<Props extends object> = Composition & {
  component: ComponentType<Props>
  inputProps?: Props
  controls?: boolean
  loop?: boolean
  autoPlay?: boolean
  clickToPlay?: boolean
  initialFrame?: number
  style?: CSSProperties
  className?: string
  ref?: Ref<PlayerRef>
}

export function Player<Props extends object>({
  component,
  inputProps,
  controls = false,
  loop = false,
  autoPlay = false,
  clickToPlay = controls,
  initialFrame = 0,
  style,
  className,
  ref,
  ...composition
}: PlayerProps<Props>) {
  const { durationInFrames: frames, fps } = composition
  const [frame, setFrame] = useState(initialFrame)
  // Drawn before the seek returns: whoever takes pictures of the page waits for no more than the next frame.
  const [playhead] = useState(() => createPlayhead(initialFrame, next => flushSync(() => setFrame(next))))
  if (frame >= frames) setFrame(frames - 1)

  useLayoutEffect(() => playhead.load({ frames, fps, loop }), [playhead, frames, fps, loop])
  useImperativeHandle(ref, () => playhead, [playhead])
  useEffect(() => {
    if (autoPlay) playhead.play()
    return playhead.pause
  }, [playhead, autoPlay])

  const drawing = useMemo(() => createElement(component, inputProps as Props), [component, inputProps])
  return (
    <Screen
      {...composition}
      frame={frame}
      style={style}
      className={className}
      onClick={clickToPlay ? playhead.toggle : undefined}
      overlay={controls && <Controls playhead={playhead} frames={frames} fps={fps} />}
    >
      <Retry frame={frame} inputProps={inputProps}>
        <Suspense fallback={<Awaited />}>{drawing}</Suspense>
      </Retry>
    </Screen>
  )
}

/** An effect that suspends shows nothing meanwhile, and holds up whoever draws it. */
function Awaited() {
  useLayoutEffect(() => {
    const handle = delayRender('what the effect suspends for')
    return () => continueRender(handle)
  }, [])
  return null
}

type Attempt = { frame: number; inputProps: unknown }
type RetryProps = Attempt & { children: ReactNode }

/**
 * An effect that throws leaves its frame empty, and the next frame or cue tries again. The page hears of it as of
 * any script error, once for each cue as long as the same error lasts.
 */
class Retry extends Component<RetryProps, Attempt & { failed: boolean }> {
  override state = { frame: this.props.frame, inputProps: this.props.inputProps, failed: false }
  private reported: { text: string; inputProps: unknown } | null = null

  static getDerivedStateFromProps({ frame, inputProps }: RetryProps, state: Attempt) {
    if (frame === state.frame && inputProps === state.inputProps) return null
    return { frame, inputProps, failed: false }
  }

  static getDerivedStateFromError = () => ({ failed: true })

  override componentDidCatch(error: unknown) {
    const now = { text: String(error), inputProps: this.props.inputProps }
    if (now.text !== this.reported?.text || now.inputProps !== this.reported.inputProps) reportError(error)
    this.reported = now
  }

  override componentDidUpdate() {
    if (!this.state.failed) this.reported = null
  }

  override render() {
    return this.state.failed ? null : this.props.children
  }
}
