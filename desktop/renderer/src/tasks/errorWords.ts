import type { Strings } from '../words/tables'

/** Words for the error of a task. A text without words of its own is shown as it is. */
export function taskFailureText({ failures }: Strings, error: string | null): string {
  return Object.hasOwn(failures, error ?? '') ? failures[error as keyof typeof failures] : (error ?? '')
}

/** The same for exports, where some codes mean something of their own. */
export function exportErrorText(t: Strings, error: string | null): string {
  switch (error) {
    case 'effect-missing':
      return t.effectMissing
    case 'busy':
      return t.gallery.removeBusy
    default: {
      const file = /^(public\/.+) missing$/.exec(error ?? '')?.[1]
      return file ? t.gallery.fileMissing(file) : taskFailureText(t, error)
    }
  }
}
