import { LoaderCircle } from 'lucide-react'
import { memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { toast } from 'sonner'
import { cn } from '../../../../kits/cn'
import type { Cue } from '../../../../shared/effectFormat'
import { lineAt, type SubtitleLine, srtTime } from '../../../../shared/subtitles'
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
import { cueOf, importSubtitles, resetSubtitles, useSubtitles } from './store'

const SUBTITLE_EXPORT: ExportKind[] = ['subtitles']
type ImportError = Exclude<Extract<SubtitlesImport, { ok: false }>['error'], 'cancelled'>

/** The line that plays, or else the one to come. */
function lineNow(lines: readonly SubtitleLine[], time: number): { index: number; inside: boolean } {
  const playing = lineAt(lines, time)
  if (playing !== -1) return { index: playing, inside: true }
  const next = lines.findIndex(({ start }) => start > time)
  return { index: next === -1 ? Math.max(0, lines.length - 1) : next, inside: false }
}

export function SubtitleEditor({ effectId, folder, files, cls, info }: EditorProps) {
  const { template, cues, version } = files
  const t = useStrings()
  const { srt } = t.gallery
  const { name, lines, length } = useSubtitles()
  const clock = useFilmClockState(useFilmClock(30))
  const [now, setNow] = useState({ index: 0, inside: false })
  const [refusal, setRefusal] = useState<ImportError | null>(null)
  const exporting = useActiveExport(effectId, SUBTITLE_EXPORT)
  /** The lines are on their way to the queue. */
  const [sending, setSending] = useState(false)
  const working = sending || exporting !== null

  const sample = cues.find(cue => cue.class === cls)
  const ratio = canvasRatio(template, cls)
  const line = lines[Math.min(now.index, lines.length - 1)]
  const cue = useMemo(() => sample && line && cueOf(sample, line), [sample, line])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another file begins at its beginning
  useEffect(() => {
    clock.repeat = true
    clock.setDuration(Math.max(0.1, length))
    clock.seek(0)
    clock.play()
  }, [clock, lines, length])
  useEffect(
    () =>
      clock.onTime(time => {
        const next = lineNow(lines, time)
        setNow(before => (before.index === next.index && before.inside === next.inside ? before : next))
      }),
    [clock, lines],
  )

  async function importFile() {
    const answer = await importSubtitles()
    setRefusal(answer.ok || answer.error === 'cancelled' ? null : answer.error)
    if (answer.ok) toast.success(srt.imported(answer.lines))
  }
  async function exportAll() {
    if (!sample || working) return
    setSending(true)
    try {
      // Thousands of lines take a while, in which the page stands still: the button shows it first.
      await new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))
      await sendAll(sample)
    } finally {
      setSending(false)
    }
  }
  async function sendAll(sample: Cue) {
    const fitted = lines.map(one => ({ cue: cueOf(sample, one), at: one.start }))
    const answer = await bridge().galleryExportSubtitles(effectId, fitted, name ?? 'standard')
    if (!answer.ok) toast.error(t.exportFailed + answer.error)
  }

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
          <Lines lines={lines} now={now} onSeek={clock.seek.bind(clock)} />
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

function Lines(props: {
  lines: readonly SubtitleLine[]
  now: { index: number; inside: boolean }
  onSeek: (time: number) => void
}) {
  const { lines, now, onSeek } = props
  const list = useRef<HTMLDivElement>(null)
  const blocks = useMemo(() => blocksOf(lines), [lines])
  const newestOnSeek = useRef(onSeek)
  useLayoutEffect(() => {
    newestOnSeek.current = onSeek
  })
  const [seek] = useState(() => (time: number) => newestOnSeek.current(time))

  useEffect(() => {
    const box = list.current!
    const row = box.children[Math.floor(now.index / BLOCK)]?.children[now.index % BLOCK]
    if (!row) return
    const { top, height } = row.getBoundingClientRect()
    const inBox = top - box.getBoundingClientRect().top
    if (inBox < 0 || inBox + height > box.clientHeight) box.scrollTop += inBox - box.clientHeight / 3
  }, [now.index])

  return (
    <div
      ref={list}
      data-ui-id="gallery-subtitles-lines"
      className="relative max-h-80 overflow-y-auto rounded-lg border p-1"
    >
      {blocks.map((block, index) => {
        const current = now.index - index * BLOCK
        return (
          <LineBlock
            key={index}
            lines={block}
            current={now.inside && current >= 0 && current < BLOCK ? current : null}
            onSeek={seek}
          />
        )
      })}
    </div>
  )
}

/**
 * A film has thousands of lines, and in every frame the browser looks anew at each piece that it may leave undrawn. So
 * those pieces are many lines long.
 */
const BLOCK = 100
/** Of a line of one row. */
const ROW_REM = 3

const blocksOf = (lines: readonly SubtitleLine[]) =>
  Array.from({ length: Math.ceil(lines.length / BLOCK) }, (_, index) =>
    lines.slice(index * BLOCK, (index + 1) * BLOCK),
  )

const LineBlock = memo(function LineBlock(props: {
  lines: readonly SubtitleLine[]
  /** Which of them is spoken now. */
  current: number | null
  onSeek: (time: number) => void
}) {
  const { lines, current, onSeek } = props
  return (
    <div style={{ contentVisibility: 'auto', containIntrinsicSize: `auto ${lines.length * ROW_REM}rem` }}>
      {lines.map((line, index) => (
        <LineRow key={line.index} line={line} current={index === current} onSeek={onSeek} />
      ))}
    </div>
  )
})

const LineRow = memo(function LineRow(props: {
  line: SubtitleLine
  current: boolean
  onSeek: (time: number) => void
}) {
  const { line, current, onSeek } = props
  return (
    <button
      type="button"
      aria-current={current || undefined}
      onClick={() => onSeek(line.start + 0.001)}
      className={cn(
        'block w-full rounded-md px-2 py-1.5 text-left outline-none hover:bg-foreground/5',
        'focus-visible:ring-2 focus-visible:ring-ring/50 focus-visible:ring-inset',
        current && 'bg-brand/12 hover:bg-brand/16',
      )}
    >
      <span className="flex gap-2 text-muted-foreground text-xs tabular-nums">
        <span>{line.index}</span>
        <span>
          {srtTime(line.start)} --&gt; {srtTime(line.end)}
        </span>
      </span>
      <span className="wrap-anywhere whitespace-pre-line">{line.text}</span>
    </button>
  )
})
