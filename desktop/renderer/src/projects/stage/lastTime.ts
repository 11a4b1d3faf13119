/** Where the players of each project stood last, in seconds. One screen's player goes on where another's was. */
export const lastTime = new Map<string, number>()
