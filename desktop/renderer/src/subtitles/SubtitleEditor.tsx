/*
 * Plays one gallery effect over the lines of a subtitle file and exports it for all of them. The
 * subtitle store supplies the lines and their total length, and a film clock runs over that
 * length. Each time the clock reports picks the current line, which is joined with a sample cue of
 * the chosen class to give the cue that the overlay draws. Importing a file or going back to the
 * standard one changes the store, and the new lines start the clock again from zero. Export makes
 * a cue from every line in the same way and hands them to the bridge together.
 */
import { LoaderCircle } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { toast } from 'sonner'
import type { Cue } from '../../../../shared/effectFormat'
import { lineAt, type SubtitleLine } from '../../../../shared/subtitles'
import type { ExportKind } from '../../../bridge/exports'
import type { SubtitlesImport } from '../../../bridge/subtitles'
import { Button } from '../components/ui/button'
import { GalleryDetail } from '../effects/GalleryDetail'
import { type EditorProps, ShowOutputButton } from '../effects/GalleryEditor'
import { clockWhole } from '../lib/times'
import { useFilmClock, useFilmClockState } from '../player/clock'
import { EffectOverlay } from '../player/EffectOverlay'
import { EffectFilm, EffectLayout } from '../player/EffectPlayer'
import { canvasRatio } from '../player/pack'
import { bridge } from '../state/bridge'
import { ExportLabel } from '../tasks/ExportLabel'
import { useActiveExport } from '../tasks/exports'
import { useStrings } from '../words/useStrings'
import { SubtitleLines } from './SubtitleLines'
import { cueOf, importSubtitles, resetSubtitles, useSubtitles } from './store'

/**
 * Kept outside the component so that the hook gets the same array at each render.
 */
const SUBTITLE_EXPORT: ExportKind[] = ['subtitles']
/**
 * A cancelled import is no refusal, so it has no message; the other codes look up their text in
 * `srt.importFailed`.
 */
type ImportError = Exclude<Extract<SubtitlesImport, { ok: false }>['error'], 'cancelled'>

/** The line that plays, or else the one to come. */
function lineNow(lines: readonly SubtitleLine[], time: number): { index: number; inside: boolean } {
  const playing = lineAt(lines, time)
  if (playing !== -1) return { index: playing, inside: true }
  const next = lines.findIndex(({ start }) => start > time)
  // With lines at 1–2 s and 5–6 s, time 3 gives index 1 and `inside` false. After the last line
  // the index stays on the last, and an empty list gives 0.
  return { index: next === -1 ? Math.max(0, lines.length - 1) : next, inside: false }
}

export function SubtitleEditor({ effectId, folder, files, cls, info }: EditorProps) {
  const { template, cues, version } = files
  const t = useStrings()
  const { srt } = t.gallery
  const { name, lines, length } = useSubtitles()
  const clock = useFilmClockState(useFilmClock(30))
  // `inside` starts false, so the overlay stays hidden until the clock reports a time within a
  // line.
  const [now, setNow] = useState({ index: 0, inside: false })
  const [refusal, setRefusal] = useState<ImportError | null>(null)
  const exporting = useActiveExport(effectId, SUBTITLE_EXPORT)
  /** The lines are on their way to the queue. */
  const [sending, setSending] = useState(false)
  // Covers both the building of the cues and the running export. Import, reset and a second export
  // are blocked meanwhile.
  const working = sending || exporting !== null

  // Without a cue of this class the stage shows a message instead, and export is disabled.
  const sample = cues.find(cue => cue.class === cls)
  const ratio = canvasRatio(template, cls)
  // After a change to a shorter file `now` may still hold an old index: 40 with 12 lines becomes
  // 11. An empty list gives -1, so `line` is undefined.
  const line = lines[Math.min(now.index, lines.length - 1)]
  const cue = useMemo(() => sample && line && cueOf(sample, line), [sample, line])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another file begins at its beginning
  useEffect(() => {
    clock.repeat = true
    // The minimum keeps an empty file from giving the clock a length of zero.
    clock.setDuration(Math.max(0.1, length))
    clock.seek(0)
    clock.play()
  }, [clock, lines, length])
  // What `onTime` returns serves as the cleanup, so new lines replace the listener that still
  // reads the old ones.
  useEffect(
    () =>
      clock.onTime(time => {
        const next = lineNow(lines, time)
        // Handing back the same object lets React skip the render while the time moves on within
        // one line.
        setNow(before => (before.index === next.index && before.inside === next.inside ? before : next))
      }),
    [clock, lines],
  )

  async function importFile() {
    const answer = await importSubtitles()
    // Success and cancelling both clear the refusal of an earlier try.
    setRefusal(answer.ok || answer.error === 'cancelled' ? null : answer.error)
    if (answer.ok) toast.success(srt.imported(answer.lines))
  }
  async function exportAll() {
    if (!sample || working) return
    setSending(true)
    try {
      // Thousands of lines take a while, in which the page stands still: the button shows it first.
      await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
      // The frame callback runs before the paint and the timer after it, so the spinner is drawn
      // before the cues are built.
      await sendAll(sample)
    } finally {
      // Runs after a failure too, or the buttons would stay disabled.
      setSending(false)
    }
  }
  async function sendAll(sample: Cue) {
    // Every cue comes from the same sample; `at` carries the start of its line.
    const fitted = lines.map(one => ({ cue: cueOf(sample, one), at: one.start }))
    const answer = await bridge().galleryExportSubtitles(effectId, fitted, name ?? 'standard')
    if (!answer.ok) toast.error(t.exportFailed + answer.error)
  }

  // Between two lines the cue is already that of the next line, mounted but hidden.
  const stage =
    cue && line ? (
      <EffectFilm
        clock={clock}
        ratio={ratio}
        pane={{
          layers: [],
          drawn: true,
          overlay: (
            <EffectOverlay
              pack={effectId}
              version={version}
              cue={cue}
              ratio={ratio}
              clock={clock}
              offset={line.start}
              hidden={!now.inside}
              uiId="gallery-live-player"
            />
          ),
        }}
      />
    ) : (
      <p className="py-8 text-center text-muted-foreground">{srt.noSample}</p>
    )

  // The spinner shows only until the export is listed; from then on the label and the stop button
  // follow it. `bind` makes a new function at each render, which `SubtitleLines` takes in through
  // a ref, so its memoized rows are not drawn again.
  return (
    <EffectLayout stage={stage}>
      <div className="flex flex-col gap-5">
        <section data-ui-id="gallery-subtitles" className="flex flex-col gap-2">
          <div>
            <h3 className="font-semibold">{srt.title}</h3>
            <p
              data-ui-id="gallery-subtitles-file"
              title={name ?? undefined}
              className="truncate text-muted-foreground"
            >
              {name ?? srt.standard} · {srt.summary(lines.length, clockWhole(length))}
            </p>
          </div>
          <div className="flex flex-wrap gap-1.5">
            <Button
              variant="outline"
              size="sm"
              data-ui-id="gallery-subtitles-import"
              disabled={working}
              onClick={() => void importFile()}
            >
              {srt.importFile}
            </Button>
            {name !== null && (
              <Button
                variant="outline"
                size="sm"
                data-ui-id="gallery-subtitles-standard"
                disabled={working}
                onClick={() => void resetSubtitles()}
              >
                {srt.useStandard}
              </Button>
            )}
            <Button
              variant="brand"
              size="sm"
              data-ui-id="gallery-subtitles-export"
              disabled={!sample || working}
              onClick={() => void exportAll()}
            >
              {sending && !exporting && <LoaderCircle className="animate-spin" />}
              <ExportLabel exporting={exporting} idle={srt.exportAll} />
            </Button>
            {exporting && (
              <Button
                variant="ghost"
                size="sm"
                data-ui-id="gallery-subtitles-stop"
                onClick={() => void bridge().exportCancel(exporting.id)}
              >
                {srt.stop}
              </Button>
            )}
            <ShowOutputButton effectId={effectId} />
          </div>
          {refusal && (
            <p data-ui-id="gallery-subtitles-refused" className="text-failure">
              {srt.importFailed[refusal]}
            </p>
          )}
          <SubtitleLines lines={lines} now={now} onSeek={clock.seek.bind(clock)} />
        </section>
        {info}
        {sample && (
          <section>
            <h3 className="font-semibold">{t.detail.title}</h3>
            <GalleryDetail
              folder={folder}
              cue={sample}
              template={template}
              cls={cls}
              fields={[]}
              input={() => null}
            />
          </section>
        )}
      </div>
    </EffectLayout>
  )
}
