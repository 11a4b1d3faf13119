// The pages that administrators see.

import { call, pushed } from './call'

export type AdminPageEntry = {
  folder: string
  name: { en: string; zh: string }
  icon: string
  order: number
  src: string | null
  error: string | null
  dir: string
}

export const adminCalls = {
  adminPages: call<() => AdminPageEntry[]>(),
}

/**
 * `adminChanged` carries nothing, so a page that hears it has to call `adminPages` again for the
 * current list.
 */
export const adminPushes = {
  adminChanged: pushed<void>(),
}
