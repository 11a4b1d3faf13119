// Effects from elsewhere keep their template to themselves, inside the built script. The part picker needs the very
// object that the effect reads; a template.json that begins with its schema can be found there.

const LITERAL = '{schema:1,'

/** Start and end of the template in a built script; null when there is none, or more than one to choose from. */
export function templateLiteral(script: string): [number, number] | null {
  const start = script.indexOf(LITERAL)
  if (start === -1 || script.indexOf(LITERAL, start + 1) !== -1) return null
  let depth = 0
  for (let index = start; index < script.length; index++) {
    const character = script[index]!
    if ('"\'`'.includes(character)) index = stringEnd(script, index)
    else if ('{['.includes(character)) depth++
    else if ('}]'.includes(character) && --depth === 0) return [start, index + 1]
  }
  return null
}

function stringEnd(script: string, start: number): number {
  let index = start + 1
  while (index < script.length && script[index] !== script[start]) index += script[index] === '\\' ? 2 : 1
  return index
}

export function exposeTemplate(script: string): string {
  const found = templateLiteral(script)
  if (!found) return script
  const [start, end] = found
  return `${script.slice(0, start)}(globalThis.__lqTemplate=${script.slice(start, end)})${script.slice(end)}`
}
