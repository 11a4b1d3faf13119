// Player pages that come from the maker's own workshop know nothing of export mode, in which a host steps the frames
// itself. They have one known shape, so four small edits teach it to them.

const SHAPE =
  'Lumaquill expects either a src/Live.tsx that defines LQ_EXPORT itself (the player contract: ?export shows no controls, does not play, and sets window.__lq), or an Sceneforge one: a Remotion <Player> with `controls` (or controls={…}) and `loop` each on its own line, the props fps={…}, durationInFrames={…}, compositionWidth={…} and compositionHeight={…} each on its own line, `if (ready) player.current?.play();` and `if (!ready) return null;`.'

const PROPS = ['fps', 'durationInFrames', 'compositionWidth', 'compositionHeight'] as const

type Adapted = { ok: true; text: string } | { ok: false; error: string }

/** A page that mentions LQ_EXPORT knows the contract and stays as it is. */
export const adaptedPage = (text: string): Adapted =>
  text.includes('LQ_EXPORT') ? { ok: true, text } : forExport(text)

export function forExport(text: string): Adapted {
  const values = PROPS.map(name => new RegExp(`^\\s*${name}=\\{(.+)\\}\\s*$`, 'm').exec(text)?.[1])
  const missing = PROPS.filter((_, index) => values[index] === undefined)
  if (missing.length > 0) {
    const names = missing.map(name => `${name}={…}`).join(', ')
    return { ok: false, error: `src/Live.tsx has no ${names} line. ${SHAPE}` }
  }
  const [fps, frames, width, height] = values
  const facts = `{ cue, fps: ${fps}, frames: ${frames}, width: ${width}, height: ${height}, player }`

  // Every edit stays within its line, so that the bundler's errors name the lines of the file.
  const edits: [RegExp, (match: string, ...groups: string[]) => string][] = [
    [
      /if \(ready([^)]*)\) player\.current\?\.play\(\);/,
      (_, rest) => `if ((ready${rest}) && !LQ_EXPORT) player.current?.play();`,
    ],
    [
      /^(\s*)controls(?:=\{([^}]+)\})?\s*$/m,
      (match, _, value) =>
        match.replace(/controls(=\{[^}]+\})?/, () =>
          value ? `controls={!LQ_EXPORT && (${value})}` : 'controls={!LQ_EXPORT}',
        ),
    ],
    [/^(\s*)loop\s*$/m, match => match.replace('loop', 'loop={!LQ_EXPORT}')],
    [
      /^(\s*)if \(!ready\) return null;/m,
      (match, indent) => `${indent}window.__lq = ${facts}; ${match.slice(indent!.length)}`,
    ],
  ]
  let adapted = text
  for (const [pattern, edit] of edits) {
    const count = adapted.match(new RegExp(pattern.source, `${pattern.flags}g`))?.length ?? 0
    if (count !== 1) {
      const error = `src/Live.tsx: ${pattern} matched ${count} times (expected once). ${SHAPE}`
      return { ok: false, error }
    }
    adapted = adapted.replace(pattern, edit)
  }
  return {
    ok: true,
    text: `const LQ_EXPORT = new URLSearchParams(location.search).has('export'); ${adapted}`,
  }
}
