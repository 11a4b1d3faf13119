import { useEffect, useRef } from 'react'
import { type PackFiles, usePackFiles } from '../player/packFiles'
import type { GalleryItem } from './items'
import { installedKey } from './usePacks'

/**
 * The effect that the column shows, with its files. An effect on this computer shows once its files are read; until
 * then, and while a changed folder is read again, what was there stays.
 */
export function useShownEffect(asked: GalleryItem | null, list: readonly GalleryItem[]) {
  const focusHash = asked?.local ? installedKey(asked.local) : null
  const { files, last, read } = usePackFiles(asked?.installed ? asked.id : null, focusHash)
  const shownBefore = useRef<string | null>(null)
  let shown: { item: GalleryItem; files: PackFiles | null } | null = asked && { item: asked, files }
  if (asked?.installed && focusHash !== null && !files) {
    const item = last && last.id === shownBefore.current ? list.find(({ id }) => id === last.id) : undefined
    if (item) shown = { item, files: last }
    // One that has just been downloaded goes on showing as the server offers it.
    else if (shownBefore.current !== asked.id) shown = null
  }
  const shownId = shown?.item.id ?? null
  useEffect(() => {
    shownBefore.current = shownId
  }, [shownId])
  return { shown, read }
}
