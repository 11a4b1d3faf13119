// One effect in full: its editor for effects on this computer, else a player with the way to download it.
import { Segmented } from '../components/ui/segmented'
import { GalleryEditor } from '../effects/GalleryEditor'
import { Morph } from '../lib/motion'
import { EffectLayout, EffectPlayer } from '../player/EffectPlayer'
import type { EffectKind } from '../player/pack'
import { liveOf, type PackFiles } from '../player/packFiles'
import { SubtitleEditor } from '../subtitles/SubtitleEditor'
import { useStrings } from '../words/useStrings'
import { DownloadButton, OpenMineButton } from './cardParts'
import { cardOf } from './EffectCard'
import { folderOf } from './effectActions'
import { coverUrl, type GalleryItem, previewUrl } from './items'

/**
 * The parent owns the choice of kind and the reading of files; the page just shows what it is
 * given and reports back.
 */
export type EffectPageProps = {
  item: GalleryItem
  web: boolean
  progress: number | undefined
  kinds: readonly EffectKind[]
  /**
   * Null when no type is chosen; the cover then stands in for the effect.
   */
  kind: EffectKind | null
  files: PackFiles | null
  /**
   * Takes the class of the kind, not the kind itself.
   */
  onKind: (cls: string) => void
  onSaved: () => Promise<void>
}

/**
 * Tries the editor first, then a message for an effect with nothing to show, then the player.
 */
export function EffectPage(props: EffectPageProps) {
  const { item, web, kind, files, onSaved } = props
  const { gallery } = useStrings()
  // Made once, as the same controls go below the editor or the player.
  const info = <Info {...props} />
  const template = files?.template ?? null

  // The template has to contain the chosen class, so a kind it lacks goes to the player. With no
  // kind the comparison is with undefined and finds nothing, which is why kind may be taken as
  // present inside.
  if (!web && item.local && files && template?.effects.some(type => type.class === kind?.cls)) {
    // The template is set again over the files because here it is known not to be null.
    const editor = {
      effectId: item.id,
      folder: folderOf(item.local),
      files: { ...files, template },
      cls: kind!.cls,
      info,
    }
    // Another effect or another type starts a fresh editor. The hash is left out on purpose of the
    // key, so a change of it alone does not throw away the editor's state.
    const key = `${item.id} ${kind!.cls}`
    return item.section === 'subtitle' ? (
      <SubtitleEditor key={key} {...editor} />
    ) : (
      <GalleryEditor key={key} {...editor} still={stillOf(item, kind!)} onSaved={onSaved} />
    )
  }

  // Whoever made the effect here has downloaded nothing.
  const isPack = item.local?.origin.kind === 'library' && item.local.problems.length === 0
  // Files that are still null do not count as empty, so the message does not flash up before they
  // are read. An effect without a kind but with a cover still gets the player.
  const isEmpty = item.installed && files !== null && (!template || (!kind && !item.cover))
  const stage = isEmpty ? (
    <p className="py-8 text-center text-muted-foreground">
      {isPack && !template ? gallery.downloadFailed.broken : gallery.noPreview}
    </p>
  ) : (
    <Preview item={item} kind={kind} files={files} />
  )
  return <EffectLayout stage={stage}>{info}</EffectLayout>
}

/**
 * The card's picture is borrowed only if it shows the same type. If the card stands for class a,
 * then class b without a still of its own gets null and not the picture of a.
 */
function stillOf(item: GalleryItem, kind: EffectKind | null): string | null {
  const card = cardOf(item)
  return kind?.still ?? (!kind || kind.cls === card.cls ? card.still : null)
}

/**
 * A clip goes before the live effect. Clip numbers start at 0, so they are compared with null and
 * not tested for truth. The hash is part of the player's key, so changed content gets a new
 * player.
 */
function Preview({ item, kind, files }: Pick<EffectPageProps, 'item' | 'kind' | 'files'>) {
  const cover = item.cover ? coverUrl(item) : null
  // Without a kind there is only the cover: a picture for effects that do not move, else a clip.
  const clip = kind ? kind.clip !== null && previewUrl(item.id, kind.clip, item.hash) : !item.still && cover
  const still = stillOf(item, kind)
  if (!kind && !clip && !still) return null
  // The server has no clip of an effect that was made or changed here.
  const live = !clip && kind && files ? liveOf(files, kind.cls) : null
  return (
    <EffectPlayer
      key={`${item.id} ${item.hash} ${kind?.cls}`}
      clip={clip || null}
      live={live}
      still={still}
      ratio={kind?.ratio ?? 9 / 16}
    />
  )
}

/**
 * Has two independent parts, the switch between types and the download button. An installed effect
 * on the web side gets the button that opens the own copy, except while a download runs: then the
 * download button returns to show its progress.
 */
function Info({ item, web, progress, kinds, kind, onKind }: EffectPageProps) {
  const { gallery } = useStrings()
  // Compared with undefined, because a download at 0 has begun too.
  const downloading = progress !== undefined
  const offers = !item.installed || downloading || web
  // An installed effect on the own side with a single type has nothing to offer, so no empty box
  // is left.
  if (kinds.length < 2 && !offers) return null
  return (
    <div className="flex flex-col items-center gap-4">
      {kinds.length > 1 && (
        <Segmented
          size="sm"
          value={kind?.cls ?? ''}
          label={gallery.typeSwitch}
          uiId="gallery-kinds"
          onChange={onKind}
          options={kinds.map(({ cls, name }) => ({ id: cls, label: name, uiId: `gallery-kind-${cls}` }))}
        />
      )}
      {offers && (
        <Morph state={downloading ? 'downloading' : item.installed ? 'here' : 'download'}>
          {item.installed && !downloading ? (
            <OpenMineButton ids={[item.id]} />
          ) : (
            <DownloadButton item={item} progress={progress} size="lg" />
          )}
        </Morph>
      )}
    </div>
  )
}
