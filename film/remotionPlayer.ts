// What effect pages import as "@remotion/player".
export { Player, type PlayerProps } from './Player'
export type { PlayerRef } from './playhead'
export { Thumbnail, type ThumbnailProps } from './Thumbnail'
