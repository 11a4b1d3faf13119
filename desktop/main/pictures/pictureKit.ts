import type { PictureCommands } from '../kit/pictures/elementFolder'

/** The measuring kit's picture commands. */
export type PictureKit = <Name extends keyof PictureCommands>(
  command: Name,
  args: Parameters<PictureCommands[Name]>[0],
  signal?: AbortSignal,
) => Promise<Awaited<ReturnType<PictureCommands[Name]>>>
