import type { Strings } from '../words/tables'

/** Words for the error of a task. A text without words of its own is shown as it is. */
export const taskFailureText = (t: Strings, error: string | null): string =>
  knownFailure(t, error ?? '') ?? error ?? ''

/** Null for an error that there are no words for. */
export function knownFailure({ failures, exports }: Strings, text: string): string | null {
  if (Object.hasOwn(failures, text)) return failures[text as keyof typeof failures]
  // What the system says of a file names its whole path, and no way out.
  if (/ENOSPC|No space left on device/i.test(text)) return failures['disk-full']
  if (/\b(EACCES|EPERM|EROFS)\b|Permission denied|Read-only file system/.test(text)) return exports.notAllowed
  return null
}

/**
 * The same for exports, where some codes mean something of their own. What has no words comes from a program that
 * ended or a page that broke: the text alone would tell nobody what to do.
 */
export function exportErrorText(t: Strings, error: string | null): string {
  switch (error) {
    case 'effect-missing':
      return t.effectMissing
    case 'busy':
      return t.gallery.removeBusy
    default: {
      const file = /^(public\/.+) missing$/.exec(error ?? '')?.[1]
      if (file) return t.gallery.fileMissing(file)
      return error ? (knownFailure(t, error) ?? t.exports.brokeOff(error)) : ''
    }
  }
}
