// A spoken video with its lines drawn over it, each in the style that was chosen for what it says.
import { ChevronDown, MessageSquarePlus } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { AddHubResult, ResultLine } from '../../../../../shared/server/finder'
import type { Choices, Project } from '../../../../../shared/server/projects'
import type { LibraryEntry } from '../../../../../shared/server/styleLibrary'
import { addChip } from '../../chat/boxes'
import { Button } from '../../components/ui/button'
import { Popover, PopoverList, PopoverTrigger } from '../../components/ui/popover'
import { metaOf, rankRegulars, setOf } from '../../effects/styleLibrary'
import { usePacks } from '../../gallery/usePacks'
import type { FilmClock } from '../../player/clock'
import { VideoPlayer } from '../../player/VideoPlayer'
import { useStore } from '../../state/appState'
import { mediaUrl, posterUrl } from '../../state/projectMedia'
import { useProjectLocal } from '../../state/projects'
import { useStrings } from '../../words/useStrings'
import { knownResult, type ResultAnswer, readResult } from '../result/readResult'
import { StageAndPanel } from '../stage/StageAndPanel'
import { choicesOf, choicesSince, saveChoices, useChoicesTrouble } from './choices'
import { drawnLines, type RowsOf } from './drawnLines'
import { ExportBar } from './ExportBar'
import { inRows } from './FilmCaption'
import { FilteredLines } from './FilteredLines'
import { LineOverVideo } from './LineOverVideo'
import { RegularSet } from './LineRow'
import { ElementThumb, StyleOption, useClassWords } from './StyleOptions'
import { SubtitleFontPicker } from './SubtitleFontPicker'
import { useSubtitleFont } from './subtitleFont'
import { useStyles } from './useStyles'

/**
 * Lines needs the result and the styles together, so an empty box holds the place until both are
 * there.
 */
export function AddResult({ project }: { project: Project }) {
  const { result, choices, change } = useAnswer(project)
  const library = useStyles(result, choices)
  if (!result || !library) return <div data-ui-id="add-result" className="flex-1" />
  return <Lines project={project} result={result} choices={choices} library={library} onChange={change} />
}

/** What was found, and what the member has made of it. */
function useAnswer(project: Project) {
  const { id } = project
  // Read only once, on mounting, so that a result already known shows on the first render; the
  // effect below brings the newer one.
  const [known] = useState(() => knownResult<AddHubResult>(project))
  const [result, setResult] = useState(known?.result ?? null)
  const [choices, setChoices] = useState<Choices>(() => choicesOf(known?.choices))
  // The newest choices, readable outside a render. Two changes made before React renders again
  // would otherwise both start from the same old choices, and the second would undo the first.
  const newest = useRef(choices)
  newest.current = choices
  // biome-ignore lint/correctness/useExhaustiveDependencies: a project without news is not read again
  useEffect(() => {
    // Does nothing until a read has begun, so the cleanup can call it at any time.
    let stop = () => {}
    let live = true
    // The order matters: choicesSince is asked before the read starts, and its function is called
    // again when an answer is shown. What it gives then wins over the choices in the answer, which
    // may be older than what the member has just picked.
    void choicesSince(id).then(newerChoices => {
      const show = (answer: ResultAnswer<AddHubResult>) => {
        setResult(answer.result)
        setChoices(choicesOf(newerChoices() ?? answer.choices))
      }
      // If the project changed or the page closed during the wait, no read is begun that nobody
      // would stop.
      if (live) stop = readResult(project, show, newerChoices)
    })
    return () => {
      live = false
      stop()
    }
  }, [id, project.updatedAt])
  // Callers hand in a function of the earlier choices, not a finished value, so each change builds
  // on the one before it. The ref, the state and the saved copy are set in turn from the same
  // value. The callback stays the same for one project, which keeps the callbacks built on it
  // stable.
  const change = useCallback(
    (by: (before: Choices) => Choices) => {
      newest.current = by(newest.current)
      setChoices(newest.current)
      saveChoices(id, newest.current)
    },
    [id],
  )
  return { result, choices, change }
}

/** The first effect among so many lines is loaded before its turn. */
const LOOK_AHEAD = 8

/**
 * Ties the player to the list of lines. The choices, the result and the library are worked into
 * `drawn`, which feeds the video, the export and the list alike. The player reports its time,
 * which becomes the index of the current line and of the next; a pick in the list goes up through
 * onChange and comes back as new choices, from which `drawn` is made again.
 */
function Lines(props: {
  project: Project
  result: AddHubResult
  choices: Choices
  library: LibraryEntry[]
  onChange: (by: (before: Choices) => Choices) => void
}) {
  const { project, result, choices, library, onChange } = props
  const { id } = project
  const t = useStrings()
  const offline = useStore(state => state.offline)
  // Until it is known that the video is on this computer, it counts as absent and no player is
  // mounted.
  const { here = false, size, bytes } = useProjectLocal(id)
  const trouble = useChoicesTrouble(id)
  const drawn = useMemo(() => drawnLines(result, choices, library), [result, choices, library])
  const { packs, failures, installed } = usePacks(drawn.usedPacks)
  // Languages other than 'zh' share the font choice of 'en'.
  const font = useSubtitleFont(id, result.language === 'zh' ? 'zh' : 'en')
  // Where a text breaks depends on the shape of the picture, so without a size it stays in one
  // piece.
  const rowsOf: RowsOf = (text, look) =>
    size ? inRows(text, look, font.css, size.width / size.height) : text
  // Kept in state and not in a ref, because its arrival must cause a render: the overlay is drawn
  // only once the player has handed over its clock.
  const [clock, setClock] = useState<FilmClock | null>(null)
  const [current, setCurrent] = useState(-1)
  const [next, setNext] = useState(0)
  const regularSet = setOf(library, drawn.regular)

  const { lines } = result
  // A line holds its start but not its end, so two that touch are never both current. With lines
  // at 0–2, 2–4 and 6–8, second 2 gives current 1 and next 2, second 5 gives -1 and 2, and second
  // 6 gives 2 and -1. The first later start is the nearest one only while the lines are in order
  // of time. Setting an index that has not changed causes no new drawing, so this may run often.
  const onTime = useCallback(
    (seconds: number) => {
      setCurrent(lines.findIndex(({ start, end }) => start <= seconds && seconds < end))
      setNext(lines.findIndex(({ start }) => start > seconds))
    },
    [lines],
  )
  // Starts slightly after the line's beginning, so that the position falls inside the line and not
  // on its edge. Before the clock is there, a press does nothing.
  const play = useCallback(
    ({ start }: ResultLine) => {
      clock?.seek(start + 0.05)
      void clock?.play()
    },
    [clock],
  )
  // Only this line's entry is replaced. Null is stored under the line's id like any other value;
  // the entry is not removed.
  const setStyle = useCallback(
    (line: string, style: string | null) =>
      onChange(before => ({ ...before, lines: { ...before.lines, [line]: style } })),
    [onChange],
  )
  // Between two lines the index is -1 and this is undefined, which both the overlay and the list
  // receive.
  const line = lines[current]

  // After the last start `next` is -1, and the lines to come must then be an empty list: with five
  // lines, `slice(-1, 7)` would give the last one once more. The warning about an empty library is
  // held back while offline.
  return (
    <div data-ui-id="add-result" className="flex min-h-0 flex-1">
      <StageAndPanel
        stage={
          <div data-layout="player" className="h-[58vh] @min-[520px]:h-full">
            {here ? (
              <VideoPlayer
                src={mediaUrl(id)}
                poster={posterUrl(id, bytes)}
                size={size}
                uiId="add-video"
                onTime={onTime}
                clockRef={setClock}
                overlay={
                  clock && (
                    <LineOverVideo
                      clock={clock}
                      line={line}
                      coming={next < 0 ? [] : lines.slice(next, next + LOOK_AHEAD)}
                      drawn={drawn}
                      packs={packs}
                      failures={failures}
                      css={font.css}
                      rowsOf={rowsOf}
                    />
                  )
                }
              />
            ) : (
              <p className="flex h-full items-center justify-center text-muted-foreground">{t.notHere}</p>
            )}
          </div>
        }
        panel={
          <div data-layout="lines" className="flex flex-col gap-4 p-4">
            {library.length === 0 && !offline && <p className="text-warning">{t.emptyLibrary}</p>}
            <ExportBar
              project={project}
              result={result}
              drawn={drawn}
              packs={packs}
              installed={installed}
              isHere={here}
              rowsOf={rowsOf}
            />
            <section className="flex flex-col gap-2.5">
              <div className="flex items-center justify-between">
                <h2 className="font-medium">{t.regularDefault}</h2>
                <Button
                  variant="ghost"
                  size="icon-xs"
                  aria-label={`${t.addToChat}: ${t.regularDefault}`}
                  title={t.addToChat}
                  onClick={() => addChip({ kind: 'regular', id: 'regular', label: t.regularDefault })}
                >
                  <MessageSquarePlus />
                </Button>
              </div>
              <RegularPicker
                library={library}
                chosen={drawn.regular}
                videoTags={result.videoTags}
                onChoose={regular => onChange(before => ({ ...before, regular }))}
              />
              <SubtitleFontPicker font={font} />
            </section>
            <RegularSet value={regularSet}>
              <FilteredLines
                result={result}
                drawn={drawn}
                library={library}
                current={line}
                onPlay={play}
                onStyle={setStyle}
              >
                {trouble && (
                  <p data-ui-id="choices-unsaved" role="status" className="text-warning text-xs">
                    {t.choicesUnsaved[trouble]}
                  </p>
                )}
              </FilteredLines>
            </RegularSet>
          </div>
        }
      />
    </div>
  )
}

/**
 * Keeps no choice of its own: it marks the regular style that `drawn` arrived at, and a press only
 * reports the id upwards.
 */
function RegularPicker(props: {
  library: LibraryEntry[]
  chosen: string | null
  videoTags: string[]
  onChoose: (id: string) => void
}) {
  const { library, chosen, videoTags, onChoose } = props
  const t = useStrings()
  const words = useClassWords()
  // The ranking depends on the tags of the video, so the same library can be listed in another
  // order for another project.
  const regulars = useMemo(() => rankRegulars(videoTags, library), [videoTags, library])
  // A chosen id may have no entry in the library. The button then shows the bare id, and with
  // nothing chosen it shows the invitation to pick.
  const meta = chosen ? metaOf(library, chosen) : null
  return (
    <Popover>
      <PopoverTrigger asChild>
        <button
          type="button"
          data-ui-id="regular-style"
          className="flex items-center gap-2.5 rounded-lg border bg-card px-2.5 py-2 text-left shadow-xs outline-none hover:bg-accent focus-visible:ring-[3px] focus-visible:ring-ring/50"
        >
          <ElementThumb library={library} id={chosen} className="h-7 w-10" />
          <span className="min-w-0 flex-1">
            <span className="block truncate">{meta ? words.title(meta) : (chosen ?? t.pickRegular)}</span>
            {meta && (
              <span className="block truncate text-muted-foreground text-xs">{words.source(meta)}</span>
            )}
          </span>
          <ChevronDown className="size-4 shrink-0 opacity-60" />
        </button>
      </PopoverTrigger>
      <PopoverList data-ui-id="regular-picker" aria-label={t.pickRegular} className="w-80">
        {regulars.map(({ id, meta: one, setTitle }) => (
          <StyleOption
            key={id}
            uiId={`regular-option-${id}`}
            thumb={<ElementThumb library={library} id={id} className="h-8 w-12" />}
            title={words.title(one)}
            detail={words.source({ effect: one.effect, setTitle })}
            isChosen={id === chosen}
            onPress={() => onChoose(id)}
          />
        ))}
      </PopoverList>
    </Popover>
  )
}
