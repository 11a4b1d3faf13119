import { createContext, useContext } from 'react'

export type VideoConfig = { width: number; height: number; fps: number; durationInFrames: number }

// Both are those of the innermost sequence: a component neither knows nor cares where on the timeline it stands.
export const Frame = createContext<number | null>(null)
export const Video = createContext<VideoConfig | null>(null)

function inPlayer<T>(value: T | null, name: string): T {
  if (value === null) throw new Error(`${name}() works only in a component that a player draws`)
  return value
}

export const useCurrentFrame = (): number => inPlayer(useContext(Frame), 'useCurrentFrame')
export const useVideoConfig = (): VideoConfig => inPlayer(useContext(Video), 'useVideoConfig')
