/** Cuts what a program prints into lines, however it arrives. */
export function cutLines(onLine: (line: string) => void) {
  // Joined once: a picture is one line of many megabytes, in thousands of pieces.
  let pieces: string[] = []
  return {
    add(text: string) {
      const [end, ...lines] = text.split('\n')
      pieces.push(end!)
      for (const line of lines) {
        const whole = pieces.join('')
        pieces = [line]
        onLine(whole)
      }
    },
    /** What follows the last line break. */
    rest: () => pieces.join(''),
  }
}
