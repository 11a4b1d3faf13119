// How the page speaks of tasks.
import type { ExportTask } from '../../../bridge/exports'
import { uploadFailure } from '../gallery/failureWords'
import { exportErrorText, taskFailureText } from '../tasks/errorWords'
import type { Strings } from '../words/tables'

/**
 * A batch goes by its number when it holds several effects or has no name; a single named one
 * keeps its name.
 */
export const nameOf = ({ exports: t }: Strings, { kind, count, name }: ExportTask) =>
  kind === 'effects' && (count > 1 || !name) ? t.many(count) : name

export function doing({ exports: t }: Strings, { kind }: ExportTask): string {
  if (kind === 'effect-upload') return t.uploading
  return kind === 'effect-make' ? t.making : t.exporting
}

/**
 * The same error code can read differently by kind, so the kind picks the table. An upload without
 * a code counts as "failed".
 */
export function taskErrorText(t: Strings, { kind, error }: ExportTask): string {
  if (kind === 'effect-upload') return uploadFailure(t, error ?? 'failed')
  return kind === 'effect-make' ? taskFailureText(t, error) : exportErrorText(t, error)
}

export const skippedText = ({ exports: t }: Strings, { skipped }: ExportTask) =>
  skipped.length > 0 ? t.skipped(skipped.join('、')) : ''

/**
 * Rounds down to whole minutes, so 119 seconds are 1 minute. Anything under a second still says 1.
 */
export const lengthText = ({ exports: t }: Strings, seconds: number) =>
  seconds >= 60 ? t.minutes(Math.floor(seconds / 60)) : t.seconds(Math.max(1, Math.floor(seconds)))

/** In units of 1,000, as file managers count. */
export function sizeText(bytes: number): string {
  // 1.5 million bytes round to 2 MB, 2.34 billion give 2.3 GB, and even an empty file says 1 KB.
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(1)} GB`
  return bytes >= 1e6 ? `${Math.round(bytes / 1e6)} MB` : `${Math.max(1, Math.round(bytes / 1000))} KB`
}

/** Nothing before there is something to reckon with. */
export function secondsLeft({ state, startedAt, part, progress }: ExportTask, nowMs: number): number | null {
  // The lower bound on the progress also keeps the division below away from zero. Tasks in parts
  // get no estimate.
  if (state !== 'running' || startedAt === null || part || progress < 0.01) return null
  const spent = (nowMs - startedAt) / 1000
  // Assumes a steady pace: 45 seconds for 90% leave 5. The first five seconds give no answer.
  return spent < 5 ? null : Math.max(1, (spent * (1 - progress)) / progress)
}
