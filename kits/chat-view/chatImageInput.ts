import { type ClipboardEvent, type DragEvent, useState } from 'react'

const holdsFiles = ({ types }: DataTransfer) => types.includes('Files')

function imagesOf({ items, files }: DataTransfer): File[] {
  const isImage = ({ type }: { type: string }) => type.startsWith('image/')
  const direct = [...files].filter(isImage)
  if (direct.length > 0) return direct
  return [...items]
    .filter(item => item.kind === 'file' && isImage(item))
    .flatMap(item => item.getAsFile() ?? [])
}

/** Pictures that are pasted into a composer or dropped on it. */
export function useChatImageInput(onImages: (images: File[]) => void) {
  const [dragging, setDragging] = useState(false)
  function take(event: ClipboardEvent | DragEvent, transfer: DataTransfer) {
    const images = imagesOf(transfer)
    if (images.length === 0) return
    event.preventDefault()
    onImages(images)
  }
  function accept(event: DragEvent) {
    if (!holdsFiles(event.dataTransfer)) return
    event.preventDefault()
    setDragging(true)
  }
  return {
    dragging,
    onPaste: (event: ClipboardEvent) => take(event, event.clipboardData),
    dropHandlers: {
      // Without it a drop is lost that comes as the pointer moves from one part of the box to the next.
      onDragEnter: accept,
      onDragOver: accept,
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (!currentTarget.contains(relatedTarget as Node | null)) setDragging(false)
      },
      onDrop(event: DragEvent) {
        setDragging(false)
        take(event, event.dataTransfer)
      },
    },
  }
}
