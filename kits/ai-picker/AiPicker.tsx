// A row of boxes for choices that build on each other, such as provider, model and effort.
import { DropdownMenu } from 'radix-ui'
import type { HTMLAttributes, ReactNode } from 'react'
import { ChatPickerBox, ChatPickerGroup, ChatPickerOption } from '../chat-view/ChatPicker'
import { keepKeyboard } from '../freeKeyboard'

/**
 * One row of a level's menu. Its id must be unique within the level: it is the React key, is
 * compared with the level's value and is what onPick receives.
 */
export type PickerLevelOption = {
  id: string
  name: string
  icon?: ReactNode
  note?: string
  noteTone?: 'muted' | 'warn'
  disabled?: boolean
  /**
   * Spread after disabled and onSelect but before className, so it can override disabled, while a
   * className given here is lost. The type leaves out onSelect, which would replace the call of
   * onPick.
   */
  attrs?: Omit<HTMLAttributes<HTMLElement>, 'onSelect'>
}
/**
 * One box and its menu. The key must be unique in the row, as it also ends the default ui id:
 * "model" under "ai-api" becomes "ai-api-model".
 */
export type PickerLevel = {
  key: string
  label: string
  /**
   * Id of the chosen option. If no option has it, the box shows the first one, but no row in the
   * menu is ticked.
   */
  value: string
  options: PickerLevelOption[]
  onPick: (id: string) => void
  /** Shown instead of the chosen option's name. */
  name?: string
  /**
   * Seen only if the active option has an icon, since the box draws the badge inside the icon's
   * frame.
   */
  badge?: ReactNode
  title?: string
  /** Added to what assistive technology reads. */
  labelNote?: string
  uiId?: string
  /**
   * Spread last onto the box, so it wins over the title, disabled and aria-label set by Level.
   */
  attrs?: HTMLAttributes<HTMLElement>
}

/**
 * Keeps no choice of its own. When one level depends on another, the caller has to work out the
 * new values and options in onPick and pass in fresh levels.
 */
export function AiPicker(props: {
  label: string
  levels: PickerLevel[]
  disabled?: boolean
  nowrap?: boolean
  /**
   * Used only in the aria-label: the label "Effort" and the name "High" are read as "Effort:
   * High".
   */
  separator?: string
  uiId?: string
}) {
  const { label, levels, disabled, nowrap = true, separator = ': ', uiId = 'ai-picker' } = props
  return (
    <ChatPickerGroup label={label} nowrap={nowrap} uiId={uiId}>
      {levels.map(level => (
        <Level
          key={level.key}
          level={level}
          disabled={disabled}
          nowrap={nowrap}
          separator={separator}
          uiId={level.uiId ?? `${uiId}-${level.key}`}
        />
      ))}
    </ChatPickerGroup>
  )
}

/**
 * Radix keeps whether the menu is open. With asChild the box itself is the trigger, which works
 * because ChatPickerBox spreads the props it does not know onto its button.
 */
function Level(props: {
  level: PickerLevel
  disabled?: boolean
  nowrap: boolean
  separator: string
  uiId: string
}) {
  const { level, disabled, nowrap, separator, uiId } = props
  // An empty list leaves this undefined, and the box then falls back to the raw value as its name.
  const active = level.options.find(({ id }) => id === level.value) ?? level.options[0]
  const name = level.name ?? active?.name ?? level.value
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger asChild>
        <ChatPickerBox
          name={name}
          icon={active?.icon}
          badge={level.badge}
          nowrap={nowrap}
          uiId={uiId}
          title={level.title}
          disabled={disabled}
          aria-label={`${level.label}${separator}${name}${level.labelNote ?? ''}`}
          {...level.attrs}
        />
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          align="start"
          sideOffset={4}
          collisionPadding={8}
          onCloseAutoFocus={keepKeyboard}
          className={
            'panel-beside z-50 max-h-(--radix-dropdown-menu-content-available-height) min-w-52 overflow-y-auto ' +
            'rounded-lg border bg-popover p-1 text-popover-foreground shadow-panel outline-none'
          }
        >
          <DropdownMenu.Label className="px-2 py-1 text-[10px] text-muted-foreground">
            {level.label}
          </DropdownMenu.Label>
          <DropdownMenu.Separator className="-mx-1 my-1 h-px bg-border" />
          {level.options.map(option => (
            <DropdownMenu.Item
              key={option.id}
              disabled={option.disabled}
              onSelect={() => level.onPick(option.id)}
              {...option.attrs}
              className={
                'flex select-none items-center gap-2 rounded-md px-2 py-1.5 outline-none focus:bg-accent ' +
                'data-disabled:pointer-events-none data-disabled:opacity-50'
              }
            >
              <ChatPickerOption
                title={option.name}
                selected={option.id === level.value}
                icon={option.icon}
                note={option.note}
                noteTone={option.noteTone}
              />
            </DropdownMenu.Item>
          ))}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  )
}
