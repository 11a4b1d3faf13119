/*
 * Draws the foot of the sidebar: the account button with its menu, and the credits beside it. The
 * compact flag is handed down to both; in the account button it changes classes, the side on which
 * the menu opens and whether the name is written out. The member comes from the app's state, and
 * without one only the credits are left.
 */
import { Copy, Settings } from 'lucide-react'
import { toast } from 'sonner'
import { cn } from '../../../../kits/cn'
import { firstLetters } from '../../../../shared/cutText'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../components/ui/dropdownMenu'
import { CreditsButton } from '../credits/CreditsButton'
import { useCopied } from '../lib/useCopied'
import { signOut } from '../settings/signOut'
import { openSettings, useStore } from '../state/appState'
import { loginOf } from '../state/member'
import { useStrings } from '../words/useStrings'

/** The foot of the sidebar. Both forms keep the same elements, so that folding it does not empty the credits. */
export const Dock = ({ compact }: { compact: boolean }) => (
  <div
    data-ui-id="dock"
    className={cn('flex shrink-0 items-center gap-1 border-t p-1.5', compact && 'flex-col-reverse px-0')}
  >
    <AccountMenu compact={compact} />
    <CreditsButton compact={compact} />
  </div>
)

export function AccountMenu({ compact }: { compact: boolean }) {
  const t = useStrings()
  const member = useStore(state => state.member)
  // The hook reports a failed copy through this callback; copyId itself speaks only of success.
  const { copy } = useCopied(() => toast.error(t.idCopyFailed))
  // Stands below the hooks because React needs them in the same order on each render, also when a
  // member signs in or out in between.
  if (!member) return null
  const { uid } = member
  const login = loginOf(member)

  // Without a uid, String would give the word "undefined". The menu item that calls this is drawn
  // only when there is one, and as it is compared with undefined, a uid of 0 counts too.
  const copyId = async () => {
    if (await copy(String(uid))) toast.success(t.idCopied)
  }

  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        data-ui-id="account"
        aria-label={member.name}
        title={member.name}
        className={cn(
          'flex min-w-0 items-center gap-2 rounded-md outline-none transition-colors duration-(--t-press)',
          'hover:bg-foreground/6 focus-visible:ring-[3px] focus-visible:ring-ring/50 data-[state=open]:bg-foreground/6',
          compact ? 'p-1' : 'h-8 flex-1 px-1.5',
        )}
      >
        <span className="flex size-6 shrink-0 items-center justify-center rounded-full bg-brand/16 font-semibold text-[11px] text-foreground">
          {firstLetters(member.name.trim(), 1).toUpperCase()}
        </span>
        {!compact && <span className="truncate">{member.name}</span>}
      </DropdownMenuTrigger>
      <DropdownMenuContent
        side={compact ? 'right' : 'top'}
        align={compact ? 'end' : 'start'}
        className="w-56"
        collisionPadding={8}
      >
        <DropdownMenuLabel>
          <p className="truncate">{member.name}</p>
          {login && <p className="truncate font-normal text-muted-foreground text-xs">{login}</p>}
        </DropdownMenuLabel>
        {uid !== undefined && (
          <DropdownMenuItem data-ui-id="member-id" onSelect={copyId}>
            {t.memberId}
            <span className="text-muted-foreground tabular-nums">{uid}</span>
            <Copy className="ml-auto size-3.5" />
          </DropdownMenuItem>
        )}
        <DropdownMenuItem data-ui-id="menu-settings" onSelect={openSettings}>
          <Settings />
          {t.tabs.settings}
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem data-ui-id="sign-out" onSelect={() => void signOut()}>
          {t.signOut}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
