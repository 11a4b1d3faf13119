/*
 * Draws the frame of the message composer, its text field and the cards of attachments. It keeps
 * no state and needs no ChatViewProvider: texts and handlers all come in as props. The frame and
 * the field pass on the props they do not use themselves, which is how the caller hooks up typing,
 * keys and dropping.
 */
import { X } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn'

/**
 * The dragging flag only changes the border; the drag handlers that the caller sets it from go
 * through the rest. The border also marks focus, as the text field draws no outline of its own.
 */
export function ChatComposerBox(props: ComponentProps<'div'> & { dragging: boolean; uiId: string }) {
  const { dragging, uiId, className, ...rest } = props
  return (
    <div
      data-ui-id={uiId}
      className={cn(
        'flex flex-col gap-2 rounded-[22px] border bg-card p-1.5 shadow-xs transition-[border-color,box-shadow]',
        'focus-within:border-ring/60',
        dragging && 'border-brand ring-2 ring-brand/30',
        className,
      )}
      {...rest}
    />
  )
}

/**
 * Starts at one line, grows with its content and scrolls once it reaches max-h-84. A className
 * passed in replaces the one here instead of being merged with it, unlike in ChatComposerBox.
 */
export const ChatComposerInput = (props: ComponentProps<'textarea'>) => (
  <textarea
    rows={1}
    className={cn(
      'field-sizing-content max-h-84 min-h-8.5 min-w-0 flex-1 resize-none bg-transparent px-1 py-[5px]',
      'text-[15px] leading-6 outline-none',
    )}
    {...props}
  />
)

/**
 * The padding makes room for the remove buttons, which stick out over the corner of their cards
 * and would be cut off by the scrolling row.
 */
export const ChatAttachmentRow = ({ children }: { children: ReactNode }) => (
  <div className="flex gap-2.5 overflow-x-auto pt-1.5 pr-1.5">{children}</div>
)

/** "GZ" for archive.tar.gz. */
const badgeOf = (title: string) =>
  title.includes('.')
    ? title.slice(title.lastIndexOf('.') + 1, title.lastIndexOf('.') + 5).toUpperCase()
    : '···'

export function ChatAttachmentCard(props: {
  title: string
  detail?: string
  /**
   * Goes before the icon. With neither, the card shows up to four letters of the title's ending:
   * "notes.markdown" gives "MARK".
   */
  image?: string
  icon?: ReactNode
  onRemove?: () => void
  /**
   * Needed along with onRemove, since that button holds just an icon and has no other name.
   */
  removeLabel?: string
  onOpen?: () => void
  uiId: string
}) {
  const { title, detail, image, icon, onRemove, removeLabel, onOpen, uiId } = props
  const look = 'flex size-full items-center gap-2.5 rounded-2xl border bg-card px-2.5 text-left'
  // Shared by both forms of the card: a button if there is an onOpen, else a plain div that cannot
  // be focused.
  const body = (
    <>
      {image ? (
        <img
          src={image}
          alt=""
          data-ui-id="chat-card-thumbnail"
          className="size-9 shrink-0 rounded-md object-cover"
        />
      ) : (
        <span className="flex size-7 shrink-0 items-center justify-center rounded-md bg-foreground/6 font-semibold text-[9px] text-muted-foreground [&_svg]:size-4">
          {icon ?? badgeOf(title)}
        </span>
      )}
      <span className="flex min-w-0 flex-col">
        <span className="truncate text-[13px]">{title}</span>
        {detail && <span className="truncate text-[11px] text-muted-foreground">{detail}</span>}
      </span>
    </>
  )
  // The remove button is a sibling of the open button, as buttons must not be nested, so a click
  // on it does not also open the card.
  return (
    <div data-ui-id={uiId} title={title} className="group/card relative h-14 w-56 max-w-full shrink-0">
      {onOpen ? (
        <button
          type="button"
          data-ui-id="chat-card-open"
          aria-label={title}
          onClick={onOpen}
          className={cn(
            look,
            'outline-none transition-colors hover:bg-accent focus-visible:ring-[3px] focus-visible:ring-ring/50',
          )}
        >
          {body}
        </button>
      ) : (
        <div className={look}>{body}</div>
      )}
      {onRemove && (
        <button
          type="button"
          aria-label={removeLabel}
          title={removeLabel}
          onClick={onRemove}
          className={cn(
            'absolute -top-1 -right-1 flex size-4.5 items-center justify-center rounded-full bg-foreground text-background',
            'opacity-0 outline-none focus-visible:opacity-100 focus-visible:ring-2 focus-visible:ring-ring group-hover/card:opacity-100 pointer-coarse:opacity-100',
          )}
        >
          <X className="size-3" />
        </button>
      )}
    </div>
  )
}
