// Beside the player: the part to look at, the step under way, or what is known of the picked card.

import { cn } from '../../../../../kits/cn'
import type { Span } from '../../../../../shared/server/finder'
import { extractCourse, FIND, FIND_PICTURE, findCourse, findPictureCourse, MAKE } from '../../art/courses'
import { Recipe } from '../../art/Recipe'
import { Button } from '../../components/ui/button'
import { percent } from '../../lib/percent'
import type { ProjectLocal } from '../../state/projects'
import { useStrings } from '../../words/useStrings'
import { EffectFacts, ElementFacts } from '../stage/Facts'
import { KIND_DOT } from '../stage/kinds'
import { isWhole, WHOLE_MARGIN } from '../stage/timeRange'
import { partText, type SetupView } from './useSetupView'

/**
 * Shows the text beside the player, chosen by the stage of the view: the choice of a part, the
 * recipe of the step under way, or facts about the picked card. Everything comes in through the
 * view, and the only way back is through its callbacks, `choosePart` and `play`. Pictures take
 * their own branches, since they have no part to choose or to name. `noteOf` turns the local
 * progress into the short text beside a recipe's step.
 */
export const SetupPanel = ({ view }: { view: SetupView }) => (
  <div className="flex flex-col gap-4 p-4">
    <PanelOfStage view={view} />
  </div>
)

function PanelOfStage({ view }: { view: SetupView }) {
  const { local, picture, stage, part, whole } = view
  switch (stage) {
    case 'select':
      return (
        <>
          {!picture && <PartChoice view={view} />}
          {foundNothing(view) && <Nothing view={view} />}
        </>
      )
    // The key sets this recipe apart from the one of 'extracting', which has none. Without it
    // React could take both for the same component and carry state from one step into the next.
    case 'finding':
      if (picture) return <Recipe key="find" courses={FIND_PICTURE} at={findPictureCourse(local)} />
      return (
        <>
          <Recipe key="find" courses={FIND} at={findCourse(local)} note={noteOf(local, part)} />
          <PartLooked part={part} whole={whole} />
        </>
      )
    // No current card means that there is nothing to describe, so the panel says that nothing was
    // found.
    case 'choose':
      return view.current ? <Details view={view} /> : <Nothing view={view} />
    case 'extracting':
      return (
        <>
          {picture ? (
            <Recipe courses={FIND_PICTURE} at="serve" />
          ) : (
            <Recipe courses={MAKE} at={extractCourse(local.step)} note={noteOf(local, part)} />
          )}
          {/* What was found is known only on the computer that looked for it. */}
          <Details view={view} />
        </>
      )
  }
}

/** True until another part is chosen. */
function foundNothing({ picture, found, segments, part }: SetupView): boolean {
  // Without a search there is no verdict yet, so a missing `found` is not the same as an empty
  // one.
  if (!found || segments.length > 0) return false
  // A picture is always searched as a whole, so its verdict stands. For a video both ends must
  // still match: moving just one of them makes it a new question.
  return picture || (isNear(part.from, found.from) && isNear(part.to, found.to))
}
/**
 * Ends that differ by no more than the margin count as equal, so a tiny shift does not take the
 * message away.
 */
const isNear = (one: number, other: number) => Math.abs(one - other) <= WHOLE_MARGIN

const Nothing = ({ view: { t } }: { view: SetupView }) => (
  <p className="text-muted-foreground">{t.seg.none}</p>
)

/**
 * Passing null to `choosePart` asks for the whole video. The button is only there while a smaller
 * part is chosen.
 */
const PartChoice = ({ view: { t, whole, choosePart } }: { view: SetupView }) => (
  <div className="flex min-h-7 flex-wrap items-center justify-between gap-x-3 gap-y-1">
    <span className="font-medium">{t.seg.part}</span>
    {whole ? (
      <span className="text-muted-foreground">{t.seg.whole}</span>
    ) : (
      <Button
        variant="outline"
        size="sm"
        data-ui-id="seg-range-whole"
        title={t.seg.useWhole}
        onClick={() => choosePart(null)}
      >
        {t.seg.useWhole}
      </Button>
    )}
  </div>
)

/** Names the part that was looked at, unless it is the whole video. */
function PartLooked({ part, whole }: { part: Span; whole: boolean }) {
  // The hook comes before the early return, because React needs the same hooks on every render.
  const { seg } = useStrings()
  if (whole) return null
  return (
    <p data-ui-id="part-looked" className="text-muted-foreground tabular-nums">
      {seg.onlyPart} {partText(part)}
    </p>
  )
}

/** How many stills there are of how many, or how much is uploaded. */
export function noteOf({ step, scan, progress }: ProjectLocal, part: Span): string | undefined {
  // The total is an estimate from the length and the spacing: 10 seconds with a still every 0.5
  // make 20, so 3 stills read '3 / 20'. If there turn out to be 21, the total rises with them to
  // '21 / 21'. A count of 0 gives no note.
  if (step === 'scan' && scan && scan.count > 0) {
    return `${scan.count} / ${Math.max(scan.count, Math.floor((part.to - part.from) / scan.every))}`
  }
  // A progress of 0 shows nothing either; 0.256 reads '26%'.
  return step === 'upload' && progress ? `${percent(progress)}%` : undefined
}

/**
 * The part named at the end is the one in `found`, not the one chosen now, since the facts belong
 * to that search.
 */
function Details({ view }: { view: SetupView }) {
  const { t, picture, stage, duration, found, elements, current, play } = view
  if (!current) return null
  // An element is matched to the card by its id. If there is none, the card falls back to the
  // facts of an effect, whose spans can be played.
  const element = elements?.elements.find(({ id }) => id === current.id)
  return (
    <div data-ui-id="details" className="flex flex-col gap-4">
      {stage === 'choose' && (
        <p data-ui-id="menu-ready" className="font-medium text-brand">
          {t.kitchen.menu}
        </p>
      )}
      <div>
        <h2 className="mb-2 flex items-baseline gap-2 font-semibold text-base leading-snug">
          <span className={cn('size-2.5 shrink-0 rounded-full', KIND_DOT[current.kind])} />
          <span className="wrap-anywhere min-w-0">{current.title}</span>
        </h2>
        {elements && element ? (
          <ElementFacts found={elements} element={element} />
        ) : (
          <EffectFacts kind={current.kind} spans={current.spans} onPlay={play} />
        )}
      </div>
      {!picture && found && <PartLooked part={found} whole={isWhole(found, duration)} />}
    </div>
  )
}
