import { beside } from '../base/turns'

/**
 * Work on project folders happens one after another. What waits for nothing itself need not wait for a slow server
 * either: it slips in while the work before it does.
 */
export function createFolderLine() {
  const inLine = beside()
  const slippingIn: (() => void)[] = []
  let isAtServer = false

  const serial = <T>(work: () => Promise<T>) => inLine(true, work)
  const letIn = () => {
    for (const work of slippingIn.splice(0)) work()
  }

  return {
    serial,
    /** For work in the line: until the answer is there, others may change the folders. */
    async atServer<T>(answer: Promise<T>): Promise<T> {
      isAtServer = true
      letIn()
      try {
        return await answer
      } finally {
        isAtServer = false
      }
    },
    slipIn<T>(work: () => T): Promise<T> {
      return new Promise((resolve, reject) => {
        slippingIn.push(() => {
          try {
            resolve(work())
          } catch (error) {
            reject(error)
          }
        })
        if (isAtServer) letIn()
        else void serial(async () => letIn())
      })
    },
  }
}
