// What effect sources import as "remotion".
export { Easing } from './easing'
export { useCurrentFrame, useVideoConfig, type VideoConfig } from './frame'
export { type InterpolateOptions, interpolate } from './interpolate'
export { interpolateColors } from './interpolateColors'
export { AbsoluteFill, Freeze, Img, Loop, Sequence, Series } from './layers'
export { random } from './random'
export { measureSpring, type SpringConfig, spring } from './spring'
export { cancelRender, continueRender, delayRender, staticFile } from './staticFile'
