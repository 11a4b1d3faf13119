// Subtitles that the member brought along.

import { call } from './call'

export type Subtitles = { name: string; text: string }
export type SubtitlesImport =
  { ok: true; subtitles: Subtitles } | { ok: false; error: 'cancelled' | 'too-big' | 'empty' | 'unreadable' }

export const subtitleCalls = {
  subtitlesRead: call<() => Subtitles | null>(),
  subtitlesImport: call<() => SubtitlesImport>(),
  /** Only reads a file; the kept subtitles stay as they are. */
  subtitlesPick: call<() => SubtitlesImport>(),
  subtitlesClear: call<() => void>(),
}
