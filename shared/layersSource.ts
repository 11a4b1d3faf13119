// The sources of effects that lay several pieces of a picture over each other. They stand in the member's effect
// folders, as that of a single piece does.

/** src/Effect.tsx of several elements laid over each other. */
export const LAYERS_EFFECT = `// Several pieces of a picture, laid over each other as they were in it. Each is a part of template.json, the first at
// the back, with the name of its picture in public/ and its place.
import { Img, staticFile } from 'remotion'
import template from '../template.json'
import { type Cue, part } from './spec'

export const Effect = (_props: { cue: Cue }) => (
  <>
    {Object.keys(template.parts).map(name => {
      const p = part(name)
      const place = { left: p('x'), top: p('y'), width: p('width'), height: p('height') }
      return (
        <Img
          key={name}
          src={staticFile(p('file'))}
          style={{ position: 'absolute', maxWidth: 'none', opacity: p('opacity'), ...place }}
        />
      )
    })}
  </>
)
`

/** src/Effect.tsx of layers of which one moves. */
export const MOVING_EFFECT = `// The parts of template.json laid over each other, the first at the back. "moving" comes from where "motion" says.
import { Img, interpolate, spring, staticFile, useCurrentFrame, useVideoConfig } from 'remotion'
import template from '../template.json'
import { type Cue, part } from './spec'

export function Effect(_props: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps } = useVideoConfig()
  const motion = part('motion')
  const t = spring({
    frame: frame - motion('delay') * fps,
    fps,
    config: { damping: motion('damping'), stiffness: motion('stiffness'), mass: 1 },
  })
  const from = (property: string, rest: number) => interpolate(t, [0, 1], [motion(property), rest])
  const moved = \`translate(\${from('from-x', 0)}px, \${from('from-y', 0)}px) rotate(\${from('from-turn', 0)}deg) scale(\${from('from-size', 1)})\`

  return (
    <>
      {Object.keys(template.parts)
        .filter(name => name !== 'motion')
        .map(name => {
          const p = part(name)
          const place = { left: p('x'), top: p('y'), width: p('width'), height: p('height') }
          return (
            <Img
              key={name}
              src={staticFile(p('file'))}
              style={{
                position: 'absolute',
                maxWidth: 'none',
                opacity: p('opacity'),
                transform: name === 'moving' ? moved : undefined,
                ...place,
              }}
            />
          )
        })}
    </>
  )
}
`
