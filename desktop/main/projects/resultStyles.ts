// Small edits of the styles in a project's result file. Each reads the file afresh: the project's sync writes it
// too.

import { join } from 'node:path'
import type { ElementKind } from '../../../shared/effectFormat'
import { asList, asString, isRecord, type JsonRecord } from '../../../shared/narrow'
import { readJson, writeJson } from '../base/jsonFiles'
import { pause } from '../base/pause'
import { RESULT } from './projectFolders'

export type KnownStyle = { id: string; title: string; effect: unknown }

const TRIES = 30

function readResult(dir: string): JsonRecord {
  const kept = readJson(join(dir, RESULT))
  return isRecord(kept) && isRecord(kept.result) ? kept.result : {}
}

export const readStyles = (dir: string): KnownStyle[] =>
  asList(readResult(dir).styles)
    .filter(isRecord)
    .map(({ id, title, effect }) => ({ id: asString(id), title: asString(title), effect }))

/** Waits for it: the member may ask while the finder's result is still on its way into the project's folder. */
export async function awaitStyle(
  dir: string,
  id: string,
  signal: AbortSignal,
): Promise<{ style: JsonRecord; result: JsonRecord } | null> {
  for (let tries = 1; tries <= TRIES && !signal.aborted; tries++) {
    const result = readResult(dir)
    const style = asList(result.styles).find(one => isStyle(one, id))
    if (isRecord(style)) return { style, result }
    if (tries < TRIES) await pause(1000, signal)
  }
  return null
}

/** `edit` answers the new list, or null to leave the file as it is. */
function editStyles(dir: string, edit: (styles: unknown[]) => unknown[] | null) {
  const file = join(dir, RESULT)
  const kept = readJson(file)
  if (!isRecord(kept) || !isRecord(kept.result) || !Array.isArray(kept.result.styles)) return
  const styles = edit(kept.result.styles)
  if (styles) writeJson(file, { ...kept, result: { ...kept.result, styles } })
}

const isStyle = (style: unknown, id: string): style is JsonRecord => isRecord(style) && style.id === id

/** Names the effect that was made for a style. */
export function linkStyle(dir: string, id: string, link: string) {
  editStyles(dir, styles =>
    styles.some(style => isStyle(style, id) && style.effect !== link)
      ? styles.map(style => (isStyle(style, id) ? { ...style, effect: link } : style))
      : null,
  )
}

/** The new style's id, or null when the project has no result to add it to. */
export function addStyle(dir: string, { kind, title }: { kind: ElementKind; title: string }): string | null {
  let id: string | null = null
  editStyles(dir, styles => {
    const numbers = styles.map(style =>
      Number((isRecord(style) && /^S(\d+)$/.exec(String(style.id))?.[1]) || 0),
    )
    id = `S${Math.max(0, ...numbers) + 1}`
    return [...styles, { id, kind, title, note: '', tags: [], frame: null, frames: [] }]
  })
  return id
}

export function dropStyles(dir: string, ids: string[]) {
  editStyles(dir, styles => {
    const left = styles.filter(style => !ids.some(id => isStyle(style, id)))
    return left.length < styles.length ? left : null
  })
}
