// Sources that load something themselves hold up the drawing with these: whoever takes a picture of the page waits
// until nothing is held any more. In live play the effect just shows what it has.

declare global {
  interface Window {
    /** What each open handle waits for, and why drawing was given up. Kept on the page for whoever draws it. */
    __lqHeld?: { handles: Map<number, string>; cancelled: string | null }
  }
}

const held = () => (window.__lqHeld ??= { handles: new Map(), cancelled: null })
let lastHandle = 0

export function delayRender(label = ''): number {
  held().handles.set(++lastHandle, label)
  return lastHandle
}

export const continueRender = (handle: number): void => void held().handles.delete(handle)

export function cancelRender(reason: unknown): never {
  const error = reason instanceof Error ? reason : new Error(String(reason))
  held().cancelled = error.message
  throw error
}
