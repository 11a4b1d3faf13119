// The result of a video, written by the second finder step and kept by the server.

import type { ElementKind } from '../../shared/effectFormat'
import type { ResultLine } from '../../shared/server/finder'
import type { Look } from '../../shared/server/styleLibrary'
import type { NamesLanguage } from './account'

export type ResultStyle = {
  id: string
  kind: ElementKind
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
