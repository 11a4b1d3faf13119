// Changes the texts of one type of an effect, and exports it. What is typed shows at once.
import { FolderOpen, Layers } from 'lucide-react'
import { type ChangeEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { toast } from 'sonner'
import type { Cue } from '../../../../shared/effectFormat'
import { messageOf } from '../../../../shared/narrow'
import type { ExportKind } from '../../../bridge/exports'
import { Button } from '../components/ui/button'
import { Input, TextArea } from '../components/ui/input'
import { Segmented } from '../components/ui/segmented'
import { mod, modKey } from '../lib/platform'
import { sameCue, type TextField, textFields, withTyped } from '../player/cueText'
import { EffectLayout, EffectPlayer } from '../player/EffectPlayer'
import { canvasRatio, cueForAsset, galleryUrl, IMAGE } from '../player/pack'
import type { PackFiles } from '../player/packFiles'
import { bridge, ryAddress } from '../state/bridge'
import { ExportLabel } from '../tasks/ExportLabel'
import { useActiveExport } from '../tasks/exports'
import { useStrings } from '../words/useStrings'
import { type Drafts, openDrafts, withoutSaved } from './drafts'
import { fieldLabel, GalleryDetail } from './GalleryDetail'
import { GalleryModule } from './GalleryModule'

/**
 * An export of either kind that runs for this effect locks the buttons, whichever of them started
 * it.
 */
const EFFECT_EXPORT: ExportKind[] = ['effect-video', 'effect-image']

/** By effect. */
const drafts = new Map<string, Drafts>()

export type EditorProps = {
  /** The effect's id. */
  effectId: string
  /** Under the Effects folder. */
  folder: string
  /**
   * The template has to be there before the editor is drawn, as it is read without a check.
   */
  files: PackFiles & { template: NonNullable<PackFiles['template']> }
  cls: string
  info: ReactNode
}

/**
 * The saved cue comes from the files, the drafts are laid over it, and the result `shown` is what
 * the player draws and what is saved and exported. The fields and the details are built from the
 * saved cue instead, so they stay put during typing. Saving hands over to `onSaved` and then
 * removes the drafts that have become the saved state.
 */
export function GalleryEditor(
  props: EditorProps & {
    /** A picture of the type. */
    still: string | null
    onSaved: () => Promise<void>
  },
) {
  const { effectId, folder, files, cls, info, still, onSaved } = props
  const { template, cues, version } = files
  const t = useStrings()
  const { gallery } = t
  // Null, or an id that the files no longer have, means the first cue of the type.
  const [chosenId, setChosenId] = useState<string | null>(null)
  // The picture that stands in place of the player. Null shows the live effect.
  const [original, setOriginal] = useState<string | null>(null)
  // The map outlives this component, so drafts are back when the member returns to the effect. It
  // is read only on mounting, so another effect needs a new mount of the editor.
  const [typed, setTyped] = useState<Drafts>(() => drafts.get(effectId) ?? {})
  const [busy, setBusy] = useState(false)
  const [refusal, setRefusal] = useState('')

  // The fields stay on the page while the files are read again, or keys pressed at that moment would be lost.
  const [readKey, setReadKey] = useState(files.key)
  // State is set during the render here, which makes React start again before anything old is
  // drawn. Storing the key first ends the loop. The drafts and the chosen cue are left alone.
  if (readKey !== files.key) {
    setReadKey(files.key)
    setOriginal(null)
    setRefusal('')
  }

  // Mirrors the drafts into the map, and removes the entry once none are left.
  useEffect(() => {
    if (Object.keys(typed).length > 0) drafts.set(effectId, typed)
    else drafts.delete(effectId)
  }, [effectId, typed])
  useEffect(() => {
    // A half typed number or a space at the end changes nothing yet. Leaving the field ends that.
    if (document.activeElement?.matches('[data-ui-id^="gallery-field-"]')) return
    setTyped(now => openDrafts(now, cues))
  }, [cues])

  const type = template.effects.find(one => one.class === cls)
  const siblings = cues.filter(cue => cue.class === cls)
  // Undefined when the type has no cue. The buttons and the details are left out then, and the
  // stage says that there is no preview.
  const saved = siblings.find(({ id }) => id === chosenId) ?? siblings[0]
  const shown = saved && withTyped(saved, typed[saved.id])
  const fields = saved ? textFields(saved) : []
  // Compares cues instead of asking whether drafts exist, so a draft that amounts to the saved cue
  // leaves saving disabled. `shown` is set whenever `saved` is.
  const changed = saved !== undefined && !sameCue(shown!, saved)
  const ratio = canvasRatio(template, cls)
  const pictures = (type?.module?.assets ?? []).filter(asset => IMAGE.test(asset))
  // Each picture is tried against the shown cue alone, so the first one that belongs to it is
  // marked even though nobody has clicked it.
  const ownPicture = saved && pictures.find(asset => cueForAsset(asset, [saved]))
  const pickedAsset = original ?? ownPicture ?? null
  const exporting = useActiveExport(effectId, EFFECT_EXPORT)
  const working = busy || exporting !== null

  // A picture without a cue of its own is still shown, and the cue chosen before stays for the
  // fields.
  function pickAsset(asset: string) {
    const cue = cueForAsset(asset, siblings)
    if (cue) setChosenId(cue.id)
    setOriginal(asset)
    // In the narrow column the pictures stand far below it.
    stageBox.current?.scrollIntoView({ behavior: 'smooth', block: 'nearest' })
  }

  // Lets one piece of work run at a time and hands it the cue with its drafts. A failure ends as
  // text below the buttons, and `finally` frees them again in either case.
  async function run(work: (cue: Cue) => Promise<void>) {
    if (!shown || working) return
    setBusy(true)
    setRefusal('')
    try {
      await work(shown)
    } catch (error) {
      setRefusal(messageOf(error))
    } finally {
      setBusy(false)
    }
  }
  // The drafts go last. If saving or `onSaved` fails, they are all still there, and until
  // `onSaved` is done the typed text stays in view instead of the old one.
  async function save(cue: Cue) {
    // The error's own text names a file of ours, which helps no member.
    const isSaved = await bridge()
      .gallerySave(effectId, cue)
      .catch(() => false)
    if (!isSaved) throw new Error(gallery.saveFailed)
    await onSaved()
    // Directly as well: the member may have gone to another effect.
    drafts.set(effectId, withoutSaved(drafts.get(effectId) ?? {}, cue))
    // This state has to lose them too, because the next change of it is written over the map.
    setTyped(now => withoutSaved(now, cue))
  }
  // Saves changes before the export. A save that fails throws, so no export starts from a cue that
  // could not be stored.
  const exportAs = (kind: 'image' | 'video') => async (cue: Cue) => {
    if (changed) await save(cue)
    const answer = await bridge().galleryExport(effectId, cue, kind)
    if (!answer.ok) throw new Error(t.exportFailed + answer.error)
  }

  const stageBox = useRef<HTMLDivElement>(null)
  // The key listener below is added once and would keep the values of the first render. Going
  // through this ref, which is filled again after every render, it saves the present cue.
  const saveKey = useRef(() => {})
  useLayoutEffect(() => {
    saveKey.current = () => {
      if (changed && !working) void run(save)
    }
  })
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // Lower case covers Caps Lock. The browser's own saving is held back even when there is
      // nothing to save.
      if (event.key.toLowerCase() !== 's' || !modKey(event) || event.shiftKey || event.altKey) return
      event.preventDefault()
      saveKey.current()
    }
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [])

  // Changes one field of one cue and keeps the other drafts. For a cue without drafts the inner
  // spread is of undefined, which adds nothing. A cue is sure to exist, as fields are drawn only
  // with one.
  const typeInto = (key: string, text: string) =>
    setTyped(now => ({ ...now, [saved!.id]: { ...now[saved!.id], [key]: text } }))
  // An emptied field stays empty, because `??` falls back to the saved text only where nothing was
  // typed. The choice between one line and several goes by the saved value, so deleting the last
  // row break doesn't swap the element under the cursor. The effect that opens drafts finds the
  // focused field by the start of its data-ui-id.
  const input = (field: TextField) => {
    const { key, kind, value } = field
    const text = {
      value: typed[saved!.id]?.[key] ?? value,
      'aria-label': fieldLabel(t, field),
      'data-ui-id': `gallery-field-${key}`,
      onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
        typeInto(key, target.value),
      // Makes up for the run that was skipped while this field had the focus.
      onBlur: () => setTyped(now => openDrafts(now, cues)),
    }
    // A field of one line would join the rows of a text.
    if (value.includes('\n')) return <TextArea {...text} className="max-h-40 px-2 py-1" />
    // Only asks for another keyboard on touch screens. The type stays text, so a half typed number
    // can stand as it is.
    const inputMode = kind === 'number' ? 'decimal' : undefined
    return <Input type="text" inputMode={inputMode} {...text} className="h-7 px-2" />
  }

  // Shows either the original picture or the player, never both. Switching to the original without
  // having clicked one takes the picture of the cue, or else the first of all.
  const stage = (
    <div ref={stageBox} className="flex h-full flex-col gap-2">
      {pictures.length > 0 && (
        <Segmented
          size="sm"
          value={original ? 'original' : 'live'}
          label={gallery.viewSwitch}
          uiId="gallery-view-switch"
          onChange={side => setOriginal(side === 'live' ? null : (pickedAsset ?? pictures[0]!))}
          options={[
            { id: 'live', label: gallery.viewLive, uiId: 'gallery-view-live' },
            { id: 'original', label: gallery.viewOriginal, uiId: 'gallery-view-original' },
          ]}
        />
      )}
      <div className="min-h-0 flex-1">
        {original && (
          <Original
            key={original}
            effectId={effectId}
            asset={original}
            overlay={type?.module?.overlays[original] ?? null}
            ratio={ratio}
          />
        )}
        {!original && !shown && <p className="py-8 text-center text-muted-foreground">{gallery.noPreview}</p>}
        {!original && shown && (
          <EffectPlayer
            live={{ pack: effectId, version, cue: shown, still: template.still }}
            still={still}
            ratio={ratio}
          />
        )}
      </div>
    </div>
  )

  return (
    <EffectLayout stage={stage}>
      <div className="flex flex-col gap-5">
        {saved && (
          <div className="flex flex-col gap-2">
            <div data-ui-id="gallery-actions" className="flex flex-wrap gap-1.5">
              <Button
                variant="outline"
                size="sm"
                data-ui-id="gallery-text-reset"
                disabled={!changed || working}
                onClick={() => setTyped(({ [saved.id]: _dropped, ...others }) => others)}
              >
                {gallery.reset}
              </Button>
              <Button
                variant="outline"
                size="sm"
                data-ui-id="gallery-text-save"
                title={`${gallery.save} (${mod}S)`}
                disabled={!changed || working}
                onClick={() => void run(save)}
              >
                {gallery.save}
              </Button>
              {template.still && (
                <Button
                  variant="brand"
                  size="sm"
                  data-ui-id="gallery-export-png"
                  disabled={working}
                  onClick={() => void run(exportAs('image'))}
                >
                  {gallery.exportPng}
                </Button>
              )}
              <Button
                variant={template.still ? 'outline' : 'brand'}
                size="sm"
                data-ui-id="gallery-export-prores"
                disabled={working}
                onClick={() => void run(exportAs('video'))}
              >
                <ExportLabel exporting={exporting} idle={gallery.exportProres} />
              </Button>
              <ShowOutputButton effectId={effectId} />
            </div>
            {refusal && (
              <p data-ui-id="gallery-actions-refused" className="wrap-anywhere text-failure">
                {refusal}
              </p>
            )}
          </div>
        )}
        {info}
        {type && <GalleryModule effectId={effectId} effect={type} picked={pickedAsset} onPick={pickAsset} />}
        {saved && (
          <section>
            <h3 className="font-semibold">{t.detail.title}</h3>
            <GalleryDetail
              folder={folder}
              cue={saved}
              template={template}
              cls={cls}
              fields={fields}
              input={input}
            />
          </section>
        )}
      </div>
    </EffectLayout>
  )
}

export function ShowOutputButton({ effectId }: { effectId: string }) {
  const { gallery } = useStrings()
  return (
    <Button
      variant="ghost"
      size="sm"
      data-ui-id="gallery-show-output"
      onClick={async () => {
        // A false answer means there was no output to show, and the member is told so.
        if (!(await bridge().galleryShowOutput(effectId))) toast.error(gallery.noOutput)
      }}
    >
      <FolderOpen />
      {gallery.openFolder}
    </Button>
  )
}

/**
 * The editor gives it the asset as its key, so another picture starts with the overlay hidden
 * again.
 */
function Original(props: { effectId: string; asset: string; overlay: string | null; ratio: number }) {
  const { effectId, asset, overlay, ratio } = props
  const { gallery } = useStrings()
  const [overlaid, setOverlaid] = useState(false)
  // Both layers fill the same box and are fitted in the same way, so pictures of equal proportions
  // lie exactly on each other. The overlay lets clicks through.
  const picture = (path: string, className = '') => (
    <img
      src={ryAddress(galleryUrl(effectId, path))}
      alt=""
      draggable={false}
      className={`absolute inset-0 size-full object-contain ${className}`}
    />
  )
  const label = overlaid ? gallery.overlayHide : gallery.overlayShow
  // The width is limited so that the height stays within 60cqh: a ratio of 2 allows 120cqh of
  // width, a ratio of 0.5 only 30cqh. Where the column is narrower, its full width counts.
  return (
    <div
      className="relative mx-auto max-h-full rounded-lg border border-dashed"
      style={{ aspectRatio: ratio, width: `min(100%, ${60 * ratio}cqh)` }}
    >
      {picture(asset)}
      {overlay && overlaid && picture(overlay, 'pointer-events-none')}
      {overlay && (
        <Button
          variant="secondary"
          size="xs"
          data-ui-id="gallery-original-overlay"
          aria-pressed={overlaid}
          onClick={() => setOverlaid(!overlaid)}
          className="absolute top-2 right-2"
        >
          <Layers />
          {label}
        </Button>
      )}
    </div>
  )
}
