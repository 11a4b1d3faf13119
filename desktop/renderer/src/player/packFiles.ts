// The two data files of an installed effect, read through the bridge.
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { Cue } from '../../../../shared/effectFormat'
import { bridge } from '../state/bridge'
import type { LiveEffect } from './EffectOverlay'
import { type PackTemplate, parseCues, parseTemplate } from './pack'

export type PackFiles = {
  /** The effect's id and the versions that it was read for. */
  key: string
  id: string
  /** Of the built player. */
  version: string
  template: PackTemplate | null
  cues: Cue[]
}

/** The latest reading of each effect: whoever comes back to a page finds it as it was, at once. */
const readings = new Map<string, PackFiles>()

/** `files` is there once the very reading that is asked for has arrived; `last` is the latest of any effect. */
export function usePackFiles(id: string | null, hash: string | null) {
  const key = id && hash !== null ? `${id}:${hash}` : null
  const [last, setLast] = useState(() => (id && readings.get(id)) || null)
  const wanted = useRef(key)
  useLayoutEffect(() => {
    wanted.current = key
  }, [key])

  const read = useCallback(async () => {
    if (!id || !key) return
    const answer = await bridge().galleryRead(id)
    if (wanted.current !== key) return
    const reading = {
      key,
      id,
      version: answer?.version ?? '',
      template: parseTemplate(answer?.template),
      cues: parseCues(answer?.content),
    }
    readings.set(id, reading)
    setLast(reading)
  }, [id, key])
  useEffect(() => void read().catch(() => {}), [read])

  return { files: last?.key === key ? last : null, last, read }
}

/** The type of the effect with one of its own texts, to be drawn live. */
export function liveOf({ id, version, template, cues }: PackFiles, cls: string): LiveEffect | null {
  const cue = cues.find(one => one.class === cls) ?? cues[0]
  return template && cue ? { pack: id, version, cue, still: template.still } : null
}
