import { type CSSProperties, useLayoutEffect, useRef } from 'react'
import type { Playhead } from './playhead'

// Hosts that show an effect over a video place the page so that exactly this much is cut off at its bottom.
const STRIP_HEIGHT = 96

const strip: CSSProperties = {
  position: 'absolute',
  left: 0,
  right: 0,
  bottom: 0,
  height: STRIP_HEIGHT,
  boxSizing: 'border-box',
  padding: '0 16px 16px',
  display: 'flex',
  alignItems: 'flex-end',
  pointerEvents: 'none',
}
const bar: CSSProperties = {
  flex: 1,
  display: 'flex',
  alignItems: 'center',
  gap: 12,
  height: 44,
  padding: '0 16px 0 6px',
  borderRadius: 22,
  background: 'rgba(20, 20, 24, 0.72)',
  backdropFilter: 'blur(12px)',
  color: '#fff',
  font: '500 13px system-ui, sans-serif',
  fontVariantNumeric: 'tabular-nums',
  pointerEvents: 'auto',
}
const button: CSSProperties = {
  width: 32,
  height: 32,
  display: 'grid',
  placeItems: 'center',
  padding: 0,
  border: 0,
  borderRadius: 16,
  background: 'rgba(255, 255, 255, 0.14)',
  color: 'inherit',
  cursor: 'pointer',
}
const PLAY = 'M4 2.5v11l9-5.5z'
const PAUSE = 'M4 2.5h3v11H4zM9 2.5h3v11H9z'

type ControlsProps = { playhead: Playhead; frames: number; fps: number }

export function Controls({ playhead, frames, fps }: ControlsProps) {
  const slider = useRef<HTMLInputElement>(null)
  const time = useRef<HTMLSpanElement>(null)
  const icon = useRef<SVGPathElement>(null)
  // They change with every frame, so React is left out of it.
  useLayoutEffect(() => {
    const show = () => {
      const frame = playhead.getCurrentFrame()
      slider.current!.value = String(frame)
      time.current!.textContent = `${clock(frame / fps)} / ${clock(frames / fps)}`
      icon.current!.setAttribute('d', playhead.isPlaying() ? PAUSE : PLAY)
    }
    show()
    return playhead.onChange(show)
  }, [playhead, frames, fps])

  return (
    <div style={strip}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a click here is not one on the picture, which would play or pause too */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: keys do not reach the picture */}
      <div style={bar} onClick={event => event.stopPropagation()}>
        <button type="button" aria-label="Play or pause" style={button} onClick={playhead.toggle}>
          <svg width="16" height="16" fill="currentColor" aria-hidden="true">
            <path ref={icon} />
          </svg>
        </button>
        <input
          ref={slider}
          type="range"
          aria-label="Frame"
          min={0}
          max={frames - 1}
          defaultValue={0}
          style={{ flex: 1, minWidth: 0, accentColor: '#fff' }}
          onInput={event => playhead.seekTo(Number(event.currentTarget.value))}
        />
        <span ref={time} />
      </div>
    </div>
  )
}

function clock(seconds: number): string {
  const tenths = Math.floor(seconds * 10)
  return `${Math.floor(tenths / 600)}:${String(Math.floor(tenths / 10) % 60).padStart(2, '0')}.${tenths % 10}`
}
