/*
 * Shows the member's balance as a button that opens the ledger in a popover. While it is mounted
 * it asks the server at once, every 30 seconds and when the window gets the focus; opening the
 * popover asks too. Answers go into the store of './credits', from which both the button and the
 * ledger read. A change of the balance also floats above the button for three seconds.
 */
import { Zap } from 'lucide-react'
import { useEffect, useState } from 'react'
import { cn } from '../../../../kits/cn'
import type { LedgerRow } from '../../../../shared/server/credits'
import { Button } from '../components/ui/button'
import { Popover, PopoverContent, PopoverTrigger } from '../components/ui/popover'
import { RollingNumber } from '../lib/motion'
import { dateShort } from '../lib/times'
import { useStrings } from '../words/useStrings'
import { forgetCredits, refreshCredits, rowText, useCredits } from './credits'

const REFRESH_MS = 30_000
const DELTA_SHOWN_MS = 3000
/**
 * The limit itself is not low: 9 is drawn in the failure colour, 10 is not.
 */
const LOW_BALANCE = 10

export function CreditsButton({ compact = false }: { compact?: boolean }) {
  const t = useStrings()
  const { balance, delta } = useCredits()

  useEffect(() => {
    // The promise can be dropped, because refreshCredits catches a failed call itself and leaves
    // the store as it was.
    const refresh = () => void refreshCredits()
    refresh()
    const timer = setInterval(refresh, REFRESH_MS)
    addEventListener('focus', refresh)
    return () => {
      clearInterval(timer)
      removeEventListener('focus', refresh)
      // Sets the balance back to null, so the first answer after the next mount counts as a start
      // and not as a change.
      forgetCredits()
    }
  }, [])

  // Draws nothing until a balance is known. It has to stand below the effect, which is what
  // fetches the first one.
  if (balance === null) return null
  return (
    <Popover onOpenChange={open => open && void refreshCredits()}>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          data-ui-id="credits"
          aria-label={t.credits(balance)}
          title={t.credits(balance)}
          className={cn(
            'relative gap-1 px-2 tabular-nums',
            compact && 'h-auto w-9 flex-col gap-0 px-0 py-1 text-[11px] leading-4',
            balance < LOW_BALANCE && 'text-failure hover:text-failure',
          )}
        >
          <Zap className="size-3.5" />
          <RollingNumber value={balance} />
          {delta && <Delta key={delta.key} amount={delta.amount} />}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        data-ui-id="credits-popover"
        aria-label={t.credits(balance)}
        side={compact ? 'right' : 'top'}
        align={compact ? 'end' : 'start'}
        className="w-[380px] p-0"
      >
        <p className="flex items-baseline gap-1.5 border-b px-4 py-3">
          <span className="font-semibold text-2xl tabular-nums">{balance}</span>
          <span className="text-muted-foreground">{t.creditsUnit}</span>
        </p>
        <Ledger />
      </PopoverContent>
    </Popover>
  )
}

function Ledger() {
  const t = useStrings()
  // Picks the ledger alone out of the store; the balance above the list is drawn by the parent.
  const ledger = useCredits(state => state.ledger)
  return (
    <div data-ui-id="credits-ledger" className="max-h-72 overflow-y-auto px-4 py-2">
      {ledger.length === 0 && <p className="py-2 text-muted-foreground">{t.ledgerEmpty}</p>}
      {ledger.map(row => (
        <Row key={row.id} row={row} />
      ))}
    </div>
  )
}

function Row({ row }: { row: LedgerRow }) {
  const text = rowText(useStrings(), row)
  // Refunds, gifts and the like carry no state and count as settled. A running or failed row adds
  // words to its label, so it may take two lines where the others are cut after one.
  const unsettled = row.state !== undefined && row.state !== 'done'
  return (
    <div className="grid grid-cols-[auto_1fr_auto] items-baseline gap-3 py-1">
      <time className="text-muted-foreground text-xs tabular-nums">{dateShort(row.at)}</time>
      <span title={text} className={unsettled ? 'line-clamp-2 text-muted-foreground' : 'truncate'}>
        {text}
      </span>
      <span
        className={cn(
          'text-right tabular-nums',
          row.amount > 0 && 'text-success',
          (row.state === 'running' || row.amount === 0) && 'text-muted-foreground',
        )}
      >
        {row.amount > 0 ? `+${row.amount}` : row.amount}
      </span>
    </div>
  )
}

/** By how much the balance just changed. Made anew for every change, so that an equal one shows again. */
function Delta({ amount }: { amount: number }) {
  // It does not go back to true. The parent gives each change its own key, so the next one mounts
  // a new Delta with a full three seconds, and the cleanup stops the old timer.
  const [shown, setShown] = useState(true)
  useEffect(() => {
    const timer = setTimeout(() => setShown(false), DELTA_SHOWN_MS)
    return () => clearTimeout(timer)
  }, [])
  if (!shown) return null
  // The sign is written by hand: 5 becomes '+5', and -5 becomes the minus sign U+2212 followed by
  // 5, not a hyphen.
  return (
    <span
      data-ui-id="credits-delta"
      className={cn(
        'motion-float pointer-events-none absolute right-1 bottom-full mb-1.5 font-medium text-[11px] tabular-nums leading-4',
        amount > 0 ? 'text-success' : 'text-warning',
      )}
    >
      {amount > 0 ? `+${amount}` : `\u2212${-amount}`}
    </span>
  )
}
