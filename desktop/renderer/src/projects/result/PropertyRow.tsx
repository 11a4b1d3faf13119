/*
 * Draws a single row with the name of a value on the left, the value itself in the middle and a
 * button that adds the row's chip to the chat. The caller may pass a `control`, which takes the
 * place of the plain value and moves onto a line of its own under the name. The row keeps no
 * state: what it shows comes from its props, and its one action goes out through `addChip`.
 */
import { Plus } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../../../../kits/cn'
import { addChip } from '../../chat/boxes'
import { Button } from '../../components/ui/button'
import { useStrings } from '../../words/useStrings'
import type { PanelRow } from './panelRows'

/** One value of an effect; its button puts it into the chat. */
export function PropertyRow(props: { row: PanelRow; name: string | null; control?: ReactNode }) {
  const { row, name, control } = props
  // `chip` may be missing, and the row then has no button at all.
  const { property, shown, chip, shared } = row
  const t = useStrings()
  // A colour gets its swatch only if the value starts with '#', so a colour row that holds a word
  // shows just that word. The button is hidden by opacity and not removed, which lets Tab reach it
  // and makes it appear on focus as well as on hover.
  return (
    <div
      data-ui-id={`prop-${row.key}`}
      className={cn(
        'group/row -mx-1.5 flex min-h-8 items-center gap-x-2 gap-y-1 rounded-md px-1.5 py-1 hover:bg-foreground/4',
        control && 'flex-wrap', // words are typed over the whole width
      )}
    >
      <span className={cn('min-w-0 shrink-0 leading-snug', control ? 'w-full' : 'w-[42%]')}>
        <code className="wrap-anywhere text-[11px]">{property}</code>
        {name && <span className="text-muted-foreground text-xs"> ({name})</span>}
        {shared && (
          <span className="ml-1.5 whitespace-nowrap rounded bg-foreground/8 px-1 py-px text-[10px]">
            {t.detail.shared}
          </span>
        )}
      </span>
      <span className="flex min-w-0 flex-1 items-center gap-1.5">
        {control ?? (
          <>
            {shown.kind === 'color' && shown.value.startsWith('#') && (
              <span
                className="size-3.5 shrink-0 rounded-[4px] ring-1 ring-foreground/20 ring-inset"
                style={{ background: shown.value }}
              />
            )}
            <span className="wrap-anywhere min-w-0 select-text whitespace-pre-line">{shown.value}</span>
          </>
        )}
      </span>
      {chip && (
        <Button
          variant="ghost"
          data-ui-id={`prop-add-${row.key}`}
          aria-label={`${t.addToChat}: ${name ?? property}`}
          title={t.addToChat}
          onClick={() => addChip(chip)}
          className="size-6 rounded p-0 opacity-0 focus-visible:opacity-100 group-hover/row:opacity-100"
        >
          <Plus />
        </Button>
      )}
    </div>
  )
}
