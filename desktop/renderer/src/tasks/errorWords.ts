import type { Strings } from '../words/tables'

/** Words for the error of an export. A text without words of its own is shown as it is. */
export function exportErrorText(t: Strings, error: string | null): string {
  switch (error) {
    case 'effect-missing':
      return t.effectMissing
    case 'busy':
      return t.gallery.removeBusy
    case 'no-video':
      return t.failures['no-video']
    default: {
      const file = /^(public\/.+) missing$/.exec(error ?? '')?.[1]
      return file ? t.gallery.fileMissing(file) : (error ?? '')
    }
  }
}
