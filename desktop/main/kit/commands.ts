// What the core can have the kit do: a line for each command. It takes one plain value and answers another, as they
// travel between processes.

import { fit } from './fit/fit'
import { lettersOf } from './letters/lettersOf'
import { material } from './material/material'
import { composePicture } from './pictures/composePicture'
import { cutPicture } from './pictures/cutPicture'
import { hiddenPicture } from './pictures/hiddenPicture'
import { readAround } from './pictures/readAround'
import { readPicture } from './pictures/readPicture'

// biome-ignore lint/suspicious/noExplicitAny: each command says what it takes
type Command = (args: any) => unknown

export const COMMANDS = {
  material,
  fit,
  readPicture,
  readAround,
  cutPicture,
  composePicture,
  hiddenPicture,
  lettersOf,
} satisfies Record<string, Command>

export type KitCommands = typeof COMMANDS
