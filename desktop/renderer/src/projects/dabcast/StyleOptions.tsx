// The styles that a line, or all regular captions, can be drawn in.
import { Captions, Check, Sparkles } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../../../../kits/cn'
import type { LibraryEntry } from '../../../../../shared/server/styleLibrary'
import { type ClassMeta, imageOf, metaOf } from '../../effects/styleLibrary'
import { previewUrl } from '../../gallery/items'
import { LoopClip } from '../../gallery/previews'
import { useEffectWords } from '../../gallery/store'
import { ryAddress } from '../../state/bridge'

/**
 * The picture of a style, chosen in falling order: the moving clip of its effect, then its still
 * image, then an icon. Each way out uses the same box classes, so a row keeps its shape whichever
 * one is drawn.
 */
export function ElementThumb(props: { library: LibraryEntry[]; id: string | null; className: string }) {
  const { library, id, className } = props
  const effect = id ? metaOf(library, id)?.effect : undefined
  const image = id ? imageOf(library, id) : null
  const box = cn('flex shrink-0 items-center justify-center overflow-hidden rounded', className)
  // The clip wins even where an image exists too; an effect without a clip goes on to the image.
  if (effect?.clip)
    return (
      <span className={cn(box, 'bg-black')}>
        <LoopClip src={previewUrl(effect.pack, effect.index, effect.hash)} className="size-full" />
      </span>
    )
  if (image) return <img src={ryAddress(image)} alt="" loading="lazy" className={cn(box, 'object-cover')} />
  // Sparkles mean an effect with nothing to show, the caption icon an id without an effect. A null
  // id leaves the box empty but still there, so the titles beside it stay in line.
  return (
    <span className={cn(box, 'bg-foreground/6 text-muted-foreground')}>
      {effect ? <Sparkles className="size-3.5" /> : id && <Captions className="size-3.5" />}
    </span>
  )
}

/** The title of a class and where it comes from, in the language of the page. */
export function useClassWords() {
  const wordsOf = useEffectWords()
  return {
    // Without an effect the pack is undefined, and the title is looked up without one.
    title: ({ effect, title }: Pick<ClassMeta, 'effect' | 'title'>) => wordsOf(effect?.pack, title),
    source: ({ effect, setTitle }: Pick<ClassMeta, 'effect' | 'setTitle'>) =>
      `${effect ? 'Effect Library' : 'Reelcast'} · ${wordsOf(effect?.pack, setTitle)}`,
  }
}

/**
 * One row of a list of styles. It keeps no state: a press only calls onPress, and the tint, the
 * check and aria-pressed change once the caller passes a new isChosen.
 */
export function StyleOption(props: {
  uiId: string
  thumb?: ReactNode
  title: string
  detail?: string
  isChosen: boolean
  onPress: () => void
}) {
  const { uiId, thumb, title, detail, isChosen, onPress } = props
  return (
    <button
      type="button"
      data-ui-id={uiId}
      aria-pressed={isChosen}
      onClick={onPress}
      className={cn(
        'flex w-full items-center gap-2.5 rounded-md px-2 py-1.5 text-left outline-none hover:bg-accent focus-visible:bg-accent',
        isChosen && 'bg-brand/10',
      )}
    >
      {thumb}
      <span className="min-w-0 flex-1">
        <span className="block truncate">{title}</span>
        {detail && <span className="block truncate text-muted-foreground text-xs">{detail}</span>}
      </span>
      {isChosen && <Check className="size-4 shrink-0 text-brand" />}
    </button>
  )
}
