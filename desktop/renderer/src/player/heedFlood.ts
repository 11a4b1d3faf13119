// Every message of an effect costs the window a moment, and its code can send them without end, or huge ones. The
// window would show nothing else any more, and no longer hear a click.

/**
 * In one second, for all effects together. One that fails in many ways at once reports each of them with every frame,
 * and a busy window hears them late.
 */
const MOST_MS = 500
/** What a message costs at the least, whatever a clock can see of it. */
const MESSAGE_MS = 0.5

const players = new Map<HTMLElement, () => void>()
/** By origin, which is that of one effect, however many frames play it. */
let spentMs = new Map<string, number>()
let since = 0
/** The pages that were stopped. Another player would only begin the same again. */
const stopped = new Set<string>()

const framesIn = (box: HTMLElement) => [...box.querySelectorAll('iframe')]

/** A frame within an effect's page counts as that effect, whatever origin it has given itself. */
function originOf(source: Window, origin: string): string {
  if (source.parent === window && origin !== 'null') return origin
  let outer = source
  while (outer.parent && outer.parent !== window && outer.parent !== outer) outer = outer.parent
  const frame = [...players.keys()].flatMap(framesIn).find(({ contentWindow }) => contentWindow === outer)
  return frame ? new URL(frame.src).origin : origin
}

function onMessage(event: MessageEvent) {
  const { source, timeStamp } = event
  if (source === window) return
  // What a frame left behind can be a hundred thousand messages: nobody is to spend time on them.
  if (!source) return event.stopImmediatePropagation()
  if (timeStamp - since > 1000) {
    since = timeStamp
    spentMs = new Map()
  }
  const origin = originOf(source as Window, event.origin)
  Reflect.get(event, 'data') // which unpacks it; a mere `event.data` does not outlive the build
  spentMs.set(origin, (spentMs.get(origin) ?? 0) + MESSAGE_MS + performance.now() - timeStamp)
  const spent = [...spentMs].sort(([, one], [, other]) => other - one)
  if (spent.reduce((sum, [, ms]) => sum + ms, 0) > MOST_MS) stop(spent[0]![0])
}

function stop(origin: string) {
  spentMs.delete(origin)
  for (const [box, onFlood] of [...players]) {
    const own = framesIn(box).filter(({ src }) => new URL(src).origin === origin)
    for (const { src } of own) stopped.add(src)
    if (own.length > 0) onFlood()
  }
}

/** Tells when the effect in the box keeps the window from everything else, or another player found that it does. */
export function heedFlood(box: HTMLElement, onFlood: () => void): () => void {
  if (players.size === 0) addEventListener('message', onMessage, true)
  players.set(box, onFlood)
  if (framesIn(box).some(({ src }) => stopped.has(src))) queueMicrotask(onFlood)
  return () => {
    players.delete(box)
    if (players.size === 0) removeEventListener('message', onMessage, true)
  }
}
