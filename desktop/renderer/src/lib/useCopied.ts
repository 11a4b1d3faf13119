import { useEffect, useRef, useState } from 'react'

const SHOWN_MS = 1500

/** Copying text, with a mark of success that goes by itself. `failed` is called when the clipboard refuses. */
export function useCopied(failed: () => void) {
  const [copied, setCopied] = useState(false)
  const timers = useRef<ReturnType<typeof setTimeout>[]>([])
  useEffect(() => () => timers.current.forEach(clearTimeout), [])

  /** Whether it worked, for places that tell it in their own way. */
  async function copy(text: string): Promise<boolean> {
    try {
      await navigator.clipboard.writeText(text)
    } catch {
      failed()
      return false
    }
    setCopied(true)
    timers.current.push(setTimeout(() => setCopied(false), SHOWN_MS))
    return true
  }
  return { copied, copy }
}
