// Small boxes side by side in one frame, each opening a menu of choices.
import { Check, ChevronDown } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn'

export const ChatPickerGroup = (props: {
  children: ReactNode
  label: string
  nowrap?: boolean
  className?: string
  uiId?: string
}) => {
  const { children, label, nowrap = true, className, uiId = 'chat-ai-picker' } = props
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset does not shrink with its frame
    <div
      role="group"
      aria-label={label}
      data-ui-id={uiId}
      className={cn(
        'inline-flex max-w-full divide-x overflow-hidden rounded-md border bg-card shadow-xs',
        // The last choice is a short word, of which nothing would be left.
        '*:last:shrink-0',
        nowrap ? 'flex-nowrap' : 'flex-wrap',
        className,
      )}
    >
      {children}
    </div>
  )
}

export function ChatPickerBox(
  props: ComponentProps<'button'> & {
    name: string
    icon?: ReactNode
    /** Laid over the icon. */
    badge?: ReactNode
    nowrap?: boolean
    uiId?: string
  },
) {
  const { name, icon, badge, nowrap = true, uiId, className, ...rest } = props
  // Where names get too little room, the one with an icon goes first, and whole: a letter and three dots say nothing.
  const givesWay = nowrap && Boolean(icon)
  const shownName = <span className="min-w-0 max-w-36 truncate">{name}</span>
  return (
    <button
      type="button"
      data-ui-id={uiId}
      className={cn(
        'flex h-7 items-center gap-1 pr-1.5 pl-2 text-[11px] outline-none transition-colors',
        'hover:bg-accent data-[state=open]:bg-accent',
        // Inside, since the frame cuts off what leaves it.
        'focus-visible:ring-[3px] focus-visible:ring-ring/50 focus-visible:ring-inset',
        'disabled:pointer-events-none disabled:opacity-50',
        nowrap && 'min-w-0',
        // It grows into what the others leave. If all shrank, the least bit would cost their names two letters.
        givesWay && 'max-w-max shrink-0 grow basis-13',
        className,
      )}
      {...rest}
    >
      {icon && (
        <span className="relative flex shrink-0">
          {icon}
          {badge}
        </span>
      )}
      {givesWay ? (
        // A name that does not fit wraps onto a second line, which is out of sight.
        <span className="flex h-lh min-w-0 grow flex-wrap overflow-hidden before:h-lh">{shownName}</span>
      ) : (
        shownName
      )}
      <ChevronDown aria-hidden className="size-3 shrink-0 opacity-60" />
    </button>
  )
}

export function ChatPickerOption(props: {
  title: string
  selected: boolean
  icon?: ReactNode
  note?: string
  noteTone?: 'muted' | 'warn'
}) {
  const { title, selected, icon, note, noteTone = 'muted' } = props
  return (
    <>
      <Check aria-hidden className={cn('size-3.5 shrink-0', !selected && 'invisible')} />
      {icon}
      <span className="min-w-0 flex-1 truncate text-[13px]">{title}</span>
      {note && (
        <span className={cn('text-[10px]', noteTone === 'warn' ? 'text-failure' : 'text-muted-foreground')}>
          {note}
        </span>
      )}
    </>
  )
}
