import type { PlayerRef } from '../../film/playhead'

/** What an effect's page tells about the cue it shows. Pages of older packs come from other sources than ours. */
export type ShownPlayer = {
  cue: unknown
  fps: number
  frames: number
  width: number
  height: number
  player: { current: PlayerRef | null }
  /** A page may know by itself which of its frames look alike. */
  same?: (one: number, other: number) => boolean
}

declare global {
  interface Window {
    __lq?: ShownPlayer
    __lqTemplate?: { parts?: Record<string, { styles?: Record<string, unknown> }> }
  }
}

export const playerBox = () => document.querySelector<HTMLElement>('.__remotion-player')
