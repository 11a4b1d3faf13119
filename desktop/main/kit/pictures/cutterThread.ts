// One of the threads that cut out the elements of a picture. Each has a cutter of its own over the same pixels.

import { parentPort, workerData } from 'node:worker_threads'
import type { CutterInput } from './covers'
import type { CutterAsk } from './cutTogether'
import { createCutter } from './cutter'

const input = workerData as CutterInput
let cutter = createCutter(input)

parentPort!.on('message', (ask: CutterAsk) => {
  if ('covers' in ask) cutter = createCutter(input, ask.covers)
  else if ('cover' in ask) {
    const { alpha, ...cover } = cutter.coverOf(ask.cover)
    // The other threads will read it, too.
    const shared = new Float32Array(new SharedArrayBuffer(alpha.byteLength))
    shared.set(alpha)
    parentPort!.postMessage({ ...cover, alpha: shared })
  } else parentPort!.postMessage(cutter.cut(ask.cut, ask.missing))
})
