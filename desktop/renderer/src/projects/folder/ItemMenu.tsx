// What can be done with a file or folder: in the menu behind its three dots and in the one at the pointer.
import { Copy, Ellipsis, ExternalLink, FolderSearch, type LucideIcon, Pencil, Trash2 } from 'lucide-react'
import { Fragment, useState } from 'react'
import type { FolderEntry } from '../../../../../kits/folder/entries'
import { Button } from '../../components/ui/button'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../components/ui/dropdownMenu'
import { useStrings } from '../../words/useStrings'
import { filled } from './folderWords'

/** An item is in the menu only when there is something for it to call. */
export type ItemActions = {
  /**
   * Each handler decides by its presence whether its item appears, so an owner takes an action
   * away by leaving the field undefined rather than by passing an empty function.
   */
  openHere?: () => void
  rename?: () => void
  duplicate?: () => void
  open?: () => void
  reveal?: () => void
  delete?: () => void
  /** What the folder's owner adds. */
  more?: readonly ItemAction[]
}
/**
 * Handler, label and icon are required here, unlike in the built-in items, so an added action is
 * always listed. To show one that can't be used now, set disabled; it then stays visible but grey.
 */
export type ItemAction = {
  id: string
  label: string
  icon: LucideIcon
  onSelect: () => void
  disabled?: boolean
}
/**
 * The handler is optional here so that the built-in items can all be written down first and the
 * ones without a handler sorted out afterwards.
 */
type MenuItem = Omit<ItemAction, 'onSelect'> & { onSelect?: () => void; isDestructive?: true }

/**
 * Lists every possible item in fixed groups and then draws those that have a handler. It brings no
 * menu around itself, so it has to be rendered inside the content of one. The owner's additions
 * share the group of openHere.
 */
export function ItemMenuItems({ actions }: { actions: ItemActions }) {
  const t = useStrings().folder
  const groups: MenuItem[][] = [
    [{ id: 'rename', label: t.rename, icon: Pencil, onSelect: actions.rename }],
    [
      { id: 'open-here', label: t.openHere, icon: ExternalLink, onSelect: actions.openHere },
      ...(actions.more ?? []),
    ],
    [
      { id: 'duplicate', label: t.duplicate, icon: Copy, onSelect: actions.duplicate },
      { id: 'open', label: t.openWithDefault, icon: ExternalLink, onSelect: actions.open },
      { id: 'reveal', label: t.reveal, icon: FolderSearch, onSelect: actions.reveal },
    ],
    [{ id: 'delete', label: t.delete, icon: Trash2, onSelect: actions.delete, isDestructive: true }],
  ]
  // Items without a handler go first, then the groups that this has emptied. The order matters:
  // group[0]! below needs a first item, and a separator is drawn before each group but the first.
  // With rename and delete alone, two groups and one separator remain.
  const shown = groups.map(group => group.filter(item => item.onSelect)).filter(group => group.length > 0)
  return shown.map((group, index) => (
    <Fragment key={group[0]!.id}>
      {index > 0 && <DropdownMenuSeparator />}
      {group.map(({ id, label, icon: Icon, onSelect, disabled, isDestructive }) => (
        <DropdownMenuItem
          key={id}
          data-ui-id={`more-menu-${id}`}
          variant={isDestructive && 'destructive'}
          disabled={disabled}
          onSelect={onSelect}
        >
          <Icon />
          {label}
        </DropdownMenuItem>
      ))}
    </Fragment>
  ))
}

/**
 * The span adds no box of its own to the layout. React passes events up its component tree even
 * out of a portal, so the span also holds back clicks on the menu's items, which would otherwise
 * select or open the row.
 */
export function MoreMenu(props: {
  entry: FolderEntry
  actionsOf: (entry: FolderEntry) => ItemActions
  tabIndex?: number
  className?: string
}) {
  const { entry, actionsOf, tabIndex, className } = props
  const t = useStrings().folder
  // The open state is held here so that actionsOf runs only for the entry whose menu is open, not
  // for each row at each drawing.
  const [open, setOpen] = useState(false)
  const label = filled(t.itemMenu, { name: entry.name })
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps clicks from the row below
    // biome-ignore lint/a11y/useKeyWithClickEvents: only keeps clicks from the row below
    <span
      className="contents"
      onClick={event => event.stopPropagation()}
      onDoubleClick={event => event.stopPropagation()}
    >
      <DropdownMenu open={open} onOpenChange={setOpen}>
        <DropdownMenuTrigger asChild>
          <Button
            variant="ghost"
            size="icon-xs"
            data-ui-id="more-menu"
            aria-label={label}
            title={label}
            tabIndex={tabIndex}
            className={className}
          >
            <Ellipsis />
          </Button>
        </DropdownMenuTrigger>
        {open && (
          <DropdownMenuContent align="end" className="min-w-44">
            <ItemMenuItems actions={actionsOf(entry)} />
          </DropdownMenuContent>
        )}
      </DropdownMenu>
    </span>
  )
}
