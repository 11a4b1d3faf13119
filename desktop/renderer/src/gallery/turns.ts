// Pages of effects that load all at once all show late. In turns, the first of them show at once.

const MOST = 4
/** A page that fails never tells that it is there. */
const LONGEST_MS = 3000

const waiting = new Set<() => void>()
let underWay = 0

/** Answers how to end the turn, or the waiting for it. */
export function takeTurn(start: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const begin = () => {
    waiting.delete(begin)
    underWay++
    timer = setTimeout(end, LONGEST_MS)
    start()
  }
  function end() {
    if (waiting.delete(begin) || timer === undefined) return
    clearTimeout(timer)
    timer = undefined
    underWay--
    const [next] = waiting
    next?.()
  }
  if (underWay < MOST) begin()
  else waiting.add(begin)
  return end
}
