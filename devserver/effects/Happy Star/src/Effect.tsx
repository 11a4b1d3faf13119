/*
 * Shows one still picture with the place, size and opacity set in the star part; neither cue nor
 * time changes it.
 */
import { Img, staticFile } from 'remotion'
import { type Cue, part } from './spec'

export function Effect(_: { cue: Cue }) {
  const star = part('star')
  return (
    <Img
      src={staticFile(star('file'))}
      style={{
        position: 'absolute',
        left: star('x'),
        top: star('y'),
        width: star('width'),
        height: star('height'),
        opacity: star('opacity'),
      }}
    />
  )
}
