/** Tells of an error that nobody else will hear of. `where` names the work that failed, in a few words. */
export function report(where: string, error: unknown) {
  console.warn(`${where}:`, error)
}
