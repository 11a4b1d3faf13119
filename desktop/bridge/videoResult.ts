// The result of a video, written by the second finder step and kept by the server.

import type { NamesLanguage } from './account'
import type { SegmentKind } from './found'

export type Word = { w: string; s: number; e?: number; d?: number }
export type ResultLine = { id: string; start: number; end: number; text: string; words?: Word[] }
export type Look = {
  kind?: string
  color: string
  box?: boolean
  boxColor?: string | null
  y: number
  size: number
  stroke?: string | null
}
export type ResultStyle = {
  id: string
  kind: SegmentKind
  title: string
  note: string
  tags: string[]
  frame: number | null
  frames: number[]
  look?: Look
  effect?: string
}
export type GetHubResult = {
  kind: 'get'
  language: NamesLanguage
  lines: ResultLine[]
  styles: ResultStyle[]
  lineStyles: Record<string, string | null>
  ai: string
  times: Record<string, number>
}
