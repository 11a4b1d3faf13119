/** Code for the measure tool that runs one of our functions there. It may use nothing from outside of itself. */
export const pageCode = <Ask>(work: (frames: never, ask: Ask) => unknown, ask: Ask): string =>
  // Some of the tools that run TypeScript mark functions with their names by a helper that the page lacks.
  `const __name = work => work\nreturn (${work})(frames, ${JSON.stringify(ask)})`
