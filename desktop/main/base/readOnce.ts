import { stat } from 'node:fs/promises'
import { orCancelled, throwIfCancelled } from './cancelling'

const MOST_KNOWN = 1000

/** What takes a while to find out about a file is found out once, until the file changes. */
export function readOnce<T>(read: (file: string) => Promise<T>) {
  const known = new Map<string, Promise<T>>()
  return async (file: string, signal?: AbortSignal): Promise<T> => {
    throwIfCancelled(signal)
    const { ino, size, mtimeMs } = await stat(file)
    const state = [ino, size, mtimeMs, file].join(' ')
    let reading = known.get(state)
    if (!reading) {
      if (known.size >= MOST_KNOWN) known.clear()
      reading = read(file)
      known.set(state, reading)
      reading.catch(() => known.delete(state)) // the program may have failed for want of memory
    }
    return signal ? orCancelled(reading, signal) : reading
  }
}
