// How a file or folder looks: its own picture, or a sign of its kind.
import { File, FileImage, FilePlay, FileText, Folder, type LucideIcon } from 'lucide-react'
import { memo, useState } from 'react'
import { cn } from '../../../../../kits/cn'
import {
  type FolderEntry,
  type FolderKind,
  folderExtension,
  folderKind,
} from '../../../../../kits/folder/entries'
import { ryAddress } from '../../state/bridge'

const ICONS: Record<FolderKind, LucideIcon> = {
  folder: Folder,
  image: FileImage,
  video: FilePlay,
  markdown: FileText,
  file: File,
}
export const FOLDER_LOOK = 'fill-sky-300/60 text-sky-500 dark:fill-sky-500/40 dark:text-sky-400'

type Size = 'sm' | 'lg' | 'xl'
const PICTURE: Record<Size, string> = {
  sm: 'size-4 rounded-[3px] object-cover',
  lg: 'max-h-16 max-w-16 rounded-sm object-contain',
  xl: 'max-h-44 max-w-full rounded-md object-contain',
}

export function EntryPicture({ entry, size }: { entry: FolderEntry; size: Size }) {
  const kind = folderKind(entry)
  // Not every picture can be drawn here: HEIC, or one that is damaged.
  const [broken, setBroken] = useState<string>()
  const isDrawn = kind === 'image' || (kind === 'folder' && size !== 'sm')
  if (entry.thumbnail && entry.thumbnail !== broken && isDrawn)
    return (
      <img
        key={entry.thumbnail} // or the picture before would stand until the new one is there
        src={ryAddress(entry.thumbnail)}
        alt=""
        draggable={false}
        loading="lazy"
        decoding="async"
        onError={() => setBroken(entry.thumbnail)}
        className={cn('shrink-0', PICTURE[size])}
      />
    )
  return <KindSign kind={kind} extension={folderExtension(entry.name)} size={size} />
}

/** Stays as it is when a search brings another file of its kind into its place. */
const KindSign = memo(function KindSign(props: { kind: FolderKind; extension: string; size: Size }) {
  const { kind, extension, size } = props
  const Icon = ICONS[kind]
  if (size === 'sm')
    return (
      <Icon className={cn('size-4 shrink-0', kind === 'folder' ? FOLDER_LOOK : 'text-muted-foreground')} />
    )
  if (kind === 'folder')
    return <Folder strokeWidth={1} className={cn(FOLDER_LOOK, size === 'lg' ? 'size-14' : 'size-24')} />
  return (
    <span
      className={cn(
        'flex shrink-0 flex-col items-center justify-between rounded border bg-card text-muted-foreground shadow-xs',
        size === 'lg' ? 'h-14 w-11 px-1 pt-2.5 pb-1' : 'h-28 w-22 px-2 pt-5 pb-2',
      )}
    >
      <Icon strokeWidth={1.5} className={size === 'lg' ? 'size-5' : 'size-9'} />
      <span className={cn('max-w-full truncate font-bold', size === 'lg' ? 'text-[9px]' : 'text-xs')}>
        {extension || ' '}
      </span>
    </span>
  )
})
