// The two word tables. The type of the Chinese one is that of the English one, so the compiler finds a missing key.
import * as chat from './chat'
import * as failures from './failures'
import * as folder from './folder'
import * as gallery from './gallery'
import * as guides from './guides'
import * as layout from './layout'
import * as pictures from './pictures'
import * as projects from './projects'
import * as tasks from './tasks'

export const en = {
  ...layout.en,
  failures: failures.en,
  ...projects.en,
  ...pictures.en,
  ...gallery.en,
  ...chat.en,
  ...tasks.en,
  ...folder.en,
  ...guides.en,
}
export type Strings = typeof en

export const zh: Strings = {
  ...layout.zh,
  failures: failures.zh,
  ...projects.zh,
  ...pictures.zh,
  ...gallery.zh,
  ...chat.zh,
  ...tasks.zh,
  ...folder.zh,
  ...guides.zh,
}
