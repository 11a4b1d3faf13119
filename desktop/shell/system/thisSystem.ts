/*
 * Picks the implementation by platform; whatever is neither Mac nor Windows gets linux.
 */
import { linux } from './linux'
import { mac } from './mac'
import type { System } from './system'
import { windows } from './windows'

export const system: System =
  process.platform === 'darwin' ? mac : process.platform === 'win32' ? windows : linux
