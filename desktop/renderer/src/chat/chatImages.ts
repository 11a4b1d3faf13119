// Pictures that the member pastes, drops or picks, made small enough to be sent.
import { type ChatImage, getState, setState } from '../state/appState'

const MAX_IMAGES = 4
const SENDABLE = ['image/png', 'image/jpeg', 'image/webp']
const MAX_EDGE_PX = 1568
const MAX_BYTES = 3.7 * 1024 * 1024
const JPEG_QUALITY = 0.88

let made = 0
let drafting: Promise<unknown> = Promise.resolve()

/** Settles when every picture is in that was given so far: large ones take a moment. */
export const imagesAdded = () => drafting

/** Adds as many as there is room for; answers how many were left out. */
export function addImages(files: readonly File[]): Promise<number> {
  // One after the other, since the room is known only when those before are in.
  const added = drafting.then(async () => {
    const room = Math.max(0, MAX_IMAGES - getState().images.length)
    const drafted = await Promise.all(files.slice(0, room).map(file => draftImage(file).catch(() => null)))
    const images = drafted.filter(image => image !== null)
    setState(state => ({ images: [...state.images, ...images] }))
    return files.length - images.length
  })
  drafting = added
  return added
}

async function draftImage(file: File): Promise<ChatImage | null> {
  if (!file.type.startsWith('image/')) return null
  const picture = await sendable(file)
  const type = SENDABLE.includes(picture.type) ? picture.type : 'image/png'
  const number = ++made
  const isPasted = !file.name || file.name === 'image.png'
  return {
    id: `img-${Date.now()}-${number}`,
    name: isPasted ? `screenshot-${number}.${type.split('/')[1]}` : file.name,
    type,
    data: await base64(picture),
    src: URL.createObjectURL(picture),
  }
}

async function sendable(file: File): Promise<Blob> {
  const bitmap = await createImageBitmap(file)
  try {
    const scale = Math.min(1, MAX_EDGE_PX / Math.max(bitmap.width, bitmap.height))
    if (scale === 1 && SENDABLE.includes(file.type) && file.size <= MAX_BYTES) return file
    const canvas = new OffscreenCanvas(
      Math.max(1, Math.round(bitmap.width * scale)),
      Math.max(1, Math.round(bitmap.height * scale)),
    )
    const context = canvas.getContext('2d')!
    context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
    const png = await canvas.convertToBlob({ type: 'image/png' })
    if (png.size <= MAX_BYTES) return png
    // What was see-through would turn black.
    context.globalCompositeOperation = 'destination-over'
    context.fillStyle = 'white'
    context.fillRect(0, 0, canvas.width, canvas.height)
    return await canvas.convertToBlob({ type: 'image/jpeg', quality: JPEG_QUALITY })
  } finally {
    bitmap.close()
  }
}

const base64 = (picture: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ''))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(picture)
  })
