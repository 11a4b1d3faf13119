// Small values that outlive the page, as JSON in its local storage. Storage that refuses is storage without values.
import { isRecord } from '../../../../shared/narrow'

/** The keys of what belongs to the signed-in member. Signing out drops them all. */
export const KEPT = {
  drafts: 'lumaquill.drafts',
  elementWords: 'lumaquill.elementWords',
  firstDocs: 'lumaquill.firstDocs',
  library: 'lumaquill.library',
  member: 'lumaquill.member',
  projects: 'lumaquill.projects',
  toExtract: 'lumaquill.toExtract',
  toMake: 'lumaquill.toMake',
}

/** Holds the ids of the folded sidebar groups. */
export const SIDEBAR_FOLDED = 'lumaquill.sidebarFolded'

/** Callers check the shape themselves. */
export function readKept(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null') ?? undefined
  } catch {
    return undefined
  }
}

export function writeKept(key: string, value: unknown) {
  try {
    localStorage.setItem(key, JSON.stringify(value))
  } catch {}
}

export function dropKept(...keys: string[]) {
  try {
    for (const key of keys) localStorage.removeItem(key)
  } catch {}
}

/** Values by id, all kept under one key. */
export function keptById(key: string) {
  const all = () => {
    const kept = readKept(key)
    return isRecord(kept) ? kept : {}
  }
  return {
    all,
    read: (id: string): unknown => all()[id],
    write: (id: string, value: unknown) => writeKept(key, { ...all(), [id]: value }),
    drop(id: string) {
      const { [id]: dropped, ...others } = all()
      if (dropped !== undefined) writeKept(key, others)
    },
  }
}
