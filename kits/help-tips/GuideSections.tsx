// The body of a guide: each section is drawn by what its links do.
import { CircleQuestionMark } from 'lucide-react'
import { Tooltip } from 'radix-ui'
import { cn } from '../cn'
import { type GuideLine, type GuideSection, linksOf, parseGuide, plainLine } from './guideMarkdown'
import { guidePick, guidePickStore, pickLine, setGuidePick } from './guidePicks'
import { lineDone, stepLines } from './guideSteps'
import { type GuideDoc, guideStore, isDoneIn } from './guideStore'
import { runGuideAction, useHelpHost } from './helpHost'
import { FOCUS, ICON_BUTTON, OUTLINE_BUTTON } from './look'
import { StepLine } from './StepLine'
import { useStore } from './store'

/**
 * Finds the one step that is next in the whole guide and hands its line number down through the
 * sections, so that at most one StepLine sees itself as next. It listens to guideStore, so each
 * new mark moves that step on.
 */
export function GuideBody({ doc }: { doc: GuideDoc }) {
  const guide = parseGuide(doc.markdown)
  const isDone = isDoneIn(useStore(guideStore), doc.id)
  const next = stepLines(guide).find(line => !lineDone(line, isDone))
  return (
    <div
      data-ai-location="guideDoc"
      data-ai-instance={doc.id}
      data-ai-item={doc.path}
      className="flex flex-col gap-4"
    >
      {guide.sections.map((section, index) => (
        <GuideSectionView key={index} doc={doc} section={section} next={next?.line} />
      ))}
    </div>
  )
}

/**
 * The heading is cut off when it is too long, so its title attribute carries the full text. All
 * props go on to Lines, which draws the body.
 */
function GuideSectionView(props: { doc: GuideDoc; section: GuideSection; next: number | undefined }) {
  const { title, help } = props.section
  return (
    <section data-ai-location="guideSection" data-ai-instance={title}>
      <div className="mb-0.5 flex min-h-5 items-center gap-0.5">
        <h3 title={title} className="min-w-0 truncate text-muted-foreground text-xs">
          {title}
        </h3>
        {help && <HelpTip text={help} />}
      </div>
      <Lines {...props} />
    </section>
  )
}

/**
 * The kind belongs to the section, not to the line, so all lines of a section are drawn alike. A
 * new kind needs a case of its own here.
 */
function Lines({ doc, section, next }: { doc: GuideDoc; section: GuideSection; next: number | undefined }) {
  const { kind, lines } = section
  switch (kind) {
    // The number shown counts from 1 in each section, while next is compared by the line's number
    // in the markdown. A line without links is numbered too but is no step: four lines can be
    // drawn as 1 to 4 while the progress counts to 3.
    case 'steps':
      return (
        <ol>
          {lines.map((line, index) => (
            <StepLine key={line.line} doc={doc} line={line} number={index + 1} isNext={line.line === next} />
          ))}
        </ol>
      )
    case 'picks':
      return lines.map(line => <PickLine key={line.line} line={line} />)
    // Only the links become buttons, from all lines in one column; the text between them is not
    // drawn.
    case 'actions':
      return (
        <div className="flex flex-col items-start gap-1.5 pt-0.5">
          {lines.flatMap(linksOf).map(({ label, link }, index) => (
            <ActionButton key={index} label={label} action={link.kind === 'do' ? link.action : ''} />
          ))}
        </div>
      )
    case 'text':
      return lines.map(line => (
        <p key={line.line} className="py-0.5 text-muted-foreground text-xs">
          {plainLine(line)}
        </p>
      ))
  }
}

/** A question mark that explains what it stands beside. */
const HelpTip = ({ text }: { text: string }) => (
  <Tooltip.Provider delayDuration={200} disableHoverableContent>
    <Tooltip.Root>
      <Tooltip.Trigger asChild>
        <button
          type="button"
          aria-label={text}
          data-ui-id="guide-help"
          onClick={event => event.stopPropagation()}
          className={cn(ICON_BUTTON, 'size-5 rounded-full [&_svg]:size-3.5')}
        >
          <CircleQuestionMark />
        </button>
      </Tooltip.Trigger>
      <Tooltip.Portal>
        <Tooltip.Content
          side="top"
          sideOffset={4}
          collisionPadding={8}
          className="panel-beside z-50 max-w-80 whitespace-pre-line rounded-md bg-foreground px-2.5 py-1.5 text-background text-xs"
        >
          {text}
        </Tooltip.Content>
      </Tooltip.Portal>
    </Tooltip.Root>
  </Tooltip.Provider>
)

function ActionButton({ label, action }: { label: string; action: string }) {
  const { words, tell } = useHelpHost()
  return (
    <button
      type="button"
      data-ui-id={`mock-${action}`}
      onClick={() => {
        // The guide knows an action only by its name, so the press may find nothing to run. The
        // member is then told so, with the label they pressed.
        if (!runGuideAction(action)) tell(words.actionMissing(label))
      }}
      className={OUTLINE_BUTTON}
    >
      {label}
    </button>
  )
}

/**
 * One question with its answers as a row of toggle buttons. The choice is kept outside the
 * component by key, so pressing another value of the same key replaces the pressed one.
 */
function PickLine({ line }: { line: GuideLine }) {
  // The result is not used: the call subscribes, so that the line is drawn again after
  // setGuidePick. The buttons read the current value through guidePick, and without this they
  // would keep showing the old choice.
  useStore(guidePickStore())
  const { words } = useHelpHost()
  const { question, options } = pickLine(line)
  return (
    <fieldset className="mt-2.5 first-of-type:mt-1">
      <legend className="mb-1 text-xs">{question}</legend>
      <div className="flex w-fit max-w-full flex-wrap rounded-lg bg-foreground/6 p-0.5 dark:bg-foreground/8">
        {options.map(({ label, link: { key, value, recommended } }) => (
          <button
            key={value}
            type="button"
            aria-pressed={guidePick(key) === value}
            data-ui-id="guide-pick"
            data-ai-instance={`${key}=${value}`}
            onClick={() => setGuidePick(key, value)}
            className={cn(
              'flex min-h-6 items-center gap-1.5 rounded-md px-2 text-muted-foreground text-xs transition-colors',
              'hover:text-foreground aria-pressed:bg-card aria-pressed:text-foreground aria-pressed:shadow-sm',
              'dark:aria-pressed:bg-foreground/15',
              FOCUS,
            )}
          >
            {label}
            {recommended && <span className="text-[10px] text-warning">{words.recommended}</span>}
          </button>
        ))}
      </div>
    </fieldset>
  )
}
