// Entries that are dragged to another place among the others, where the folder's owner keeps an order of its own.
import type { DragEvent } from 'react'
import type { FolderEntry } from './entries'

export type Reorder = {
  canMove: (moving: FolderEntry, target: FolderEntry) => boolean
  /** `after`: behind the target, not before it. */
  move: (moving: FolderEntry, target: FolderEntry, after: boolean) => void
}

/** Marks the entry under the pointer while it can take what is dragged: "before" or "after". */
const LINE = 'data-drop-line'
const LINE_LOOK =
  'data-drop-line:relative data-drop-line:after:absolute data-drop-line:after:rounded-full ' +
  'data-drop-line:after:bg-brand'
/** For entries side by side, and for those below each other. */
export const DROP_LINE = {
  x:
    `${LINE_LOOK} data-drop-line:after:inset-y-2 data-drop-line:after:w-0.5 ` +
    'data-[drop-line=before]:after:-left-0.5 data-[drop-line=after]:after:-right-0.5',
  y:
    `${LINE_LOOK} data-drop-line:after:inset-x-1 data-drop-line:after:h-0.5 ` +
    'data-[drop-line=before]:after:top-0 data-[drop-line=after]:after:bottom-0',
}

/** Answers the handlers of an entry's element. `now` tells whether entries can be moved at the moment, and how they lie. */
export function createItemDrag(now: () => { reorder: Reorder | null; axis: keyof typeof DROP_LINE }) {
  let moving: FolderEntry | null = null
  let marked: Element | null = null

  function mark(element: Element | null, side = '') {
    if (marked !== element) marked?.removeAttribute(LINE)
    marked = element
    element?.setAttribute(LINE, side)
  }
  function end() {
    moving = null
    mark(null)
  }
  function isAfter({ currentTarget, clientX, clientY }: DragEvent) {
    const { left, top, width, height } = currentTarget.getBoundingClientRect()
    return now().axis === 'x' ? clientX > left + width / 2 : clientY > top + height / 2
  }

  return (entry: FolderEntry) => {
    // An entry that was scrolled away tells nobody when its drag ends, and the next may bring files from outside.
    const canTake = ({ dataTransfer }: DragEvent) =>
      moving !== null &&
      moving.path !== entry.path &&
      !dataTransfer.types.includes('Files') &&
      now().reorder?.canMove(moving, entry) === true
    return {
      draggable: true,
      onDragStart(event: DragEvent) {
        if (!now().reorder) return event.preventDefault()
        event.dataTransfer.setData('text/plain', entry.name)
        moving = entry
      },
      onDragOver(event: DragEvent) {
        if (!canTake(event)) return
        event.preventDefault()
        event.dataTransfer.dropEffect = 'move'
        mark(event.currentTarget, isAfter(event) ? 'after' : 'before')
      },
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (!currentTarget.contains(relatedTarget as Node | null)) mark(null)
      },
      onDrop(event: DragEvent) {
        if (!moving || !canTake(event)) return
        event.preventDefault()
        event.stopPropagation()
        const moved = moving
        end()
        now().reorder?.move(moved, entry, isAfter(event))
      },
      onDragEnd: end,
    }
  }
}
