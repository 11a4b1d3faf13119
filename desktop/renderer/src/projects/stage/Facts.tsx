// What is known of a found effect before anything is made of it.

import { Play } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ElementKind } from '../../../../../shared/effectFormat'
import type { PictureElement, Span } from '../../../../../shared/server/finder'
import type { FoundElements } from '../../../../bridge/found'
import { clockTenths } from '../../lib/times'
import { leaveFocus } from '../../player/Transport'
import { forPicture, useStrings } from '../../words/useStrings'

/**
 * One row of a description list, so it belongs inside a dl. Line breaks in the content are kept
 * and long words are broken, which matters for text that was read from a picture.
 */
const Fact = ({ name, children }: { name: string; children: ReactNode }) => (
  <div className="grid grid-cols-[5.5rem_1fr] items-baseline gap-2 py-1">
    <dt className="text-muted-foreground">{name}</dt>
    <dd className="wrap-anywhere min-w-0 whitespace-pre-line">{children}</dd>
  </div>
)

/**
 * Lists the kind and the times at which the effect is seen. With no spans the second row is left
 * out entirely, label included. The buttons are keyed by index, so two spans with equal times do
 * not clash.
 */
export function EffectFacts(props: { kind: ElementKind; spans: Span[]; onPlay: (span: Span) => void }) {
  const { kind, spans, onPlay } = props
  const t = useStrings()
  return (
    <dl data-ui-id="effect-facts">
      <Fact name={t.seg.kind}>{t.kinds[kind]}</Fact>
      {spans.length > 0 && (
        <Fact name={t.seg.shows}>
          <span className="flex flex-wrap gap-1">
            {spans.map((span, index) => (
              <button
                key={index}
                type="button"
                data-ui-id={`seg-span-${index}`}
                onClick={event => {
                  leaveFocus(event)
                  // Hands over the span itself, not the times as the label prints them.
                  onPlay(span)
                }}
                className={
                  'flex h-6 items-center gap-1 rounded bg-foreground/6 px-1.5 text-xs tabular-nums outline-none ' +
                  'transition-colors hover:bg-foreground/12 focus-visible:ring-[3px] focus-visible:ring-ring/50'
                }
              >
                <Play aria-hidden className="size-3 fill-current opacity-60" />
                {clockTenths(span.from)} – {clockTenths(span.to)}
              </button>
            ))}
          </span>
        </Fact>
      )}
    </dl>
  )
}

/**
 * The box is held in fractions of the picture, so its size in pixels needs the measures of the
 * found picture: a width of 0.25 in a picture 1920 wide reads 480. Both sides are rounded to whole
 * pixels for display only.
 */
export function ElementFacts({ found, element }: { found: FoundElements; element: PictureElement }) {
  const t = forPicture(useStrings())
  // A missing or empty text draws no row.
  const { kind, text, box } = element
  return (
    <dl data-ui-id="effect-facts">
      <Fact name={t.seg.kind}>{t.kinds[kind]}</Fact>
      {text && <Fact name={t.fx.props.text}>{text}</Fact>}
      <Fact name={t.pic.size}>
        {Math.round(box.width * found.width)} × {Math.round(box.height * found.height)}
      </Fact>
    </dl>
  )
}
