/** Cuts what a program prints into lines, however it arrives. */
export function cutLines(onLine: (line: string) => void) {
  let rest = ''
  return {
    add(text: string) {
      const lines = (rest + text).split('\n')
      rest = lines.pop()!
      for (const line of lines) onLine(line)
    },
    /** What follows the last line break. */
    rest: () => rest,
  }
}
