import { type CSSProperties, type ReactNode, useLayoutEffect, useMemo, useRef } from 'react'
import { Frame, Video, type VideoConfig } from './frame'

export type Composition = {
  durationInFrames: number
  fps: number
  compositionWidth: number
  compositionHeight: number
}

type ScreenProps = Composition & {
  frame: number
  style?: CSSProperties
  className?: string
  onClick?: () => void
  overlay?: ReactNode
  children: ReactNode
}

/** Shows a composition whole and centred in whatever room there is. What lies over it takes none of that room. */
export function Screen({
  durationInFrames,
  fps,
  compositionWidth: width,
  compositionHeight: height,
  frame,
  style,
  className,
  onClick,
  overlay,
  children,
}: ScreenProps) {
  const room = useRef<HTMLDivElement>(null)
  const canvas = useRef<HTMLDivElement>(null)
  const video = useMemo<VideoConfig>(
    () => ({ width, height, fps, durationInFrames }),
    [width, height, fps, durationInFrames],
  )

  // Written straight into the style: a new size is then on screen in the very frame that brings it.
  useLayoutEffect(() => {
    const place = () => {
      const { width: roomWidth, height: roomHeight } = getComputedStyle(room.current!)
      const fit = fitted(width, height, Number.parseFloat(roomWidth), Number.parseFloat(roomHeight))
      Object.assign(canvas.current!.style, fit)
    }
    place()
    const observer = new ResizeObserver(place)
    observer.observe(room.current!)
    return () => observer.disconnect()
  }, [width, height])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the controls have a button for it
    // biome-ignore lint/a11y/useKeyWithClickEvents: the controls have a button for it
    <div
      ref={room}
      className={className}
      onClick={onClick}
      style={{ position: 'relative', overflow: 'hidden', width, height, ...style }}
    >
      {/* Hosts and page scripts find the drawing by this name and rely on its layout size being the canvas. */}
      <div
        ref={canvas}
        className="__remotion-player"
        style={{ position: 'absolute', width, height, overflow: 'hidden', transformOrigin: '0 0' }}
      >
        <Video.Provider value={video}>
          <Frame.Provider value={frame}>{children}</Frame.Provider>
        </Video.Provider>
      </div>
      {overlay}
    </div>
  )
}

export function fitted(width: number, height: number, roomWidth: number, roomHeight: number) {
  const scale = Math.min(roomWidth / width, roomHeight / height) || 0
  return {
    left: `${(roomWidth - width * scale) / 2 || 0}px`,
    top: `${(roomHeight - height * scale) / 2 || 0}px`,
    transform: scale === 1 ? 'none' : `scale(${scale})`, // any transform, even by 1, makes text softer
  }
}
