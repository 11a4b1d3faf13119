/** The first of "name", "name 2", "name 3" … that is free. The ending of a file comes after the number. */
export function firstFree(name: string, isTaken: (name: string) => boolean, ending = ''): string {
  for (let number = 1; ; number++) {
    const free = `${name}${number > 1 ? ` ${number}` : ''}${ending}`
    if (!isTaken(free)) return free
  }
}
