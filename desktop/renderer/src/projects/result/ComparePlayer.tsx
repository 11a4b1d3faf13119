// The video beside what the effects make of it, on one clock, with the stretches of the styles under them.
import {
  memo,
  type ReactNode,
  type Ref,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from 'react'
import { plainText } from '../../../../../kits/chat-view/plainText'
import type { ResultLine, Span } from '../../../../../shared/server/finder'
import { type FilmClock, frameTime, useFilmClock, useFilmClockState } from '../../player/clock'
import { FilmPlayer } from '../../player/FilmPlayer'
import { mediaUrl, posterUrl } from '../../state/projectMedia'
import { useVideoBytes } from '../../state/projects'
import { useStrings } from '../../words/useStrings'
import { lastTime } from '../stage/lastTime'
import { TALLEST_PANE } from '../stage/StageAndPanel'
import { Timeline, timelineLabels } from '../stage/Timeline'
import type { TimelineMark } from '../stage/timeRange'
import { type LineDrawing, lineAt, type OwnDrawing, type PackDrawing } from './drawings'
import { EffectLayer } from './EffectLayer'
import { type MadeVideo, madeCovers } from './extraction'
import { isCueLine, type ResultModel } from './resultModel'

const FPS = 30
/** A line that was jumped to plays until this close to its end. */
const END_MARGIN = 0.1
const INTO_LINE_SECONDS = 0.25

export type PlayerHandle = {
  /** Plays the line. */
  jump: (line: ResultLine) => void
  range: (from: number, to: number) => void
  play: (seconds: number) => void
}

export const ComparePlayer = memo(function ComparePlayer(props: {
  ref?: Ref<PlayerHandle>
  projectId: string
  /** The video is on this computer. */
  here: boolean
  size: { width: number; height: number } | null
  duration: number
  lines: ResultLine[]
  marks: TimelineMark[]
  /** The part that was looked at. */
  part: Span | null
  model: ResultModel
  selected: ResultLine | null
  /** The member picked it. */
  isPicked: boolean
  made: MadeVideo | null
  drawingOf: (line: ResultLine) => LineDrawing
  solo: PackDrawing | null
  own: OwnDrawing[]
  drawn: boolean
  onSize: (width: number, height: number) => void
  /** Takes the place of the effects while one is being made. */
  extracting?: ReactNode
}) {
  const { ref, projectId, here, size, marks, part, model, selected, made, onSize, extracting } = props
  const t = useStrings()
  const clock = useFilmClockState(useFilmClock(FPS))
  const [ratio, setRatio] = useState(size ? size.width / size.height : 9 / 16)
  const bytes = useVideoBytes(projectId)
  const duration = clock.duration || props.duration || Math.max(1, ...props.lines.map(({ end }) => end))
  const lines = useMemo(
    () => (made ? props.lines.filter(line => !madeCovers(made, line)) : props.lines),
    [made, props.lines],
  )

  useImperativeHandle(ref, () => {
    const range = (from: number, to: number) => (here ? clock.playRange(from, to) : clock.seek(from))
    return {
      range,
      play: seconds => range(seconds, duration),
      jump({ start, end }) {
        if (here) range(start, Math.max(start, end - END_MARGIN))
        else clock.seek(frameTime(Math.round(start * FPS) + Math.round(FPS / 4), FPS))
      },
    }
  }, [clock, here, duration])

  useEffect(() => clock.onTime(seconds => lastTime.set(projectId, seconds)), [clock, projectId])
  useOpening(clock, selected, props.isPicked)

  return (
    <>
      <FilmPlayer
        clock={clock}
        uiId="get"
        ratio={ratio}
        fit="width"
        tallest={TALLEST_PANE}
        middle
        progress={false}
        info={<StyleOnScreen clock={clock} lines={props.lines} model={model} selected={selected} />}
        onSize={(width, height) => {
          setRatio(width / height)
          onSize(width, height)
        }}
        panes={[
          {
            id: 'source',
            title: t.fx.source,
            layers: here ? [mediaUrl(projectId)] : [],
            poster: posterUrl(projectId, bytes),
            empty: t.notHere,
          },
          {
            id: 'effect',
            title: t.fx.effect,
            layers: made ? [made.video] : [],
            checker: true,
            overlay: extracting ?? (
              <EffectLayer
                clock={clock}
                lines={lines}
                model={model}
                selected={selected}
                made={made}
                drawingOf={props.drawingOf}
                solo={props.solo}
                own={props.own}
                drawn={props.drawn}
              />
            ),
          },
        ]}
      />
      <Timeline
        projectId={projectId}
        here={here}
        duration={duration}
        film={clock}
        part={part}
        marks={marks}
        labels={timelineLabels(t)}
      />
    </>
  )
})

/**
 * Brings the clock to the first line that is selected. Which one deserves the first look changes while effects are read
 * and made; the clock follows until the member moves it. A line that was picked gives way to the first cue of its effect.
 */
function useOpening(clock: FilmClock, selected: ResultLine | null, isPicked: boolean) {
  const opened = useRef<{ id: string; kind: 'line' | 'cue'; seconds: number } | null>(null)
  useEffect(() => {
    if (!selected) return
    const { id, start, end } = selected
    const kind = isCueLine(selected) ? 'cue' : 'line'
    const before = opened.current
    if (before) {
      const isUntouched = Math.abs(clock.time - before.seconds) < 1 / FPS
      const isNews = isPicked ? before.kind === 'line' && kind === 'cue' : isUntouched && before.id !== id
      if (!isNews) return
    }
    const middle = start + (kind === 'cue' ? (end - start) / 2 : INTO_LINE_SECONDS)
    const seconds = frameTime(Math.round(middle * FPS), FPS)
    opened.current = { id, kind, seconds }
    // Whoever watches is not torn away.
    if (!clock.playing) clock.seek(seconds)
  }, [clock, selected, isPicked])
}

/** Changes while the video plays, past React. */
function StyleOnScreen(props: {
  clock: FilmClock
  lines: ResultLine[]
  model: ResultModel
  selected: ResultLine | null
}) {
  const { clock, lines, model, selected } = props
  const { noStyle } = useStrings()
  const node = useRef<HTMLSpanElement>(null)
  useEffect(
    () =>
      clock.onTime(seconds => {
        const line = lineAt(lines, selected, seconds)
        const title = line && model.byLine.get(line.id)?.style.title
        const text = line ? (title ? plainText(title) : noStyle) : ''
        if (node.current && node.current.textContent !== text) node.current.textContent = text
      }),
    [clock, lines, model, selected, noStyle],
  )
  return <span ref={node} className="min-w-0 truncate" />
}
