// The page's one way of doing something destructive: what is shown changes at once, the work itself waits until
// nobody can want it undone any more.
import { toast } from 'sonner'

export const UNDO_MS = 10_000

const pending = new Set<() => void>()

// Work that still waits must start in this very turn: what a leaving page does later never happens.
if (typeof window !== 'undefined') {
  addEventListener('pagehide', () => {
    for (const runNow of [...pending]) runNow()
  })
}

export function withUndo(action: {
  message: string
  undo: string
  hide: () => void
  unhide: () => void
  go: () => unknown
}) {
  action.hide()
  let toastId: string | number | undefined
  const end = () => {
    clearTimeout(timer)
    return pending.delete(runNow)
  }
  const runNow = () => {
    if (!end()) return
    void action.go()
    // The notice stays longer while the pointer rests on it, but there is nothing left to undo.
    toast.dismiss(toastId)
  }
  const timer = setTimeout(runNow, UNDO_MS)
  pending.add(runNow)
  toastId = toast(action.message, {
    duration: UNDO_MS,
    action: {
      label: action.undo,
      onClick: () => {
        if (end()) action.unhide()
      },
    },
  })
}
