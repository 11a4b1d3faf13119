import type { HTMLAttributes } from 'react'

/** Marks an element as standing for a file or folder. A folder's path ends with a slash. */
export const aiItemAttrs = (item: { path: string; key?: string; label?: string }) =>
  ({
    'data-ai-item': item.path,
    'data-ai-item-key': item.key,
    'data-ai-item-label': item.label,
  }) as HTMLAttributes<HTMLElement>
