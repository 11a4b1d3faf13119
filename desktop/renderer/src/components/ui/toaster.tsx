import type { CSSProperties } from 'react'
import { Toaster } from 'sonner'
import { useStore } from '../../state/appState'
import { useStrings } from '../../words/useStrings'

const COLORS = {
  '--normal-bg': 'var(--popover)',
  '--normal-text': 'var(--popover-foreground)',
  '--normal-border': 'var(--border)',
  '--border-radius': '10px',
  fontFamily: 'inherit',
} as CSSProperties

/** No larger than its words, so that the fields below the top bar stay in reach while it shows. */
const NOTICE: CSSProperties = {
  inset: '0 0 auto',
  width: 'fit-content',
  minHeight: 36,
  marginInline: 'auto',
  padding: '6px 8px 6px 12px',
}

/** The one host of the page's notices. */
export const Toaster2 = () => (
  <Toaster
    theme={useStore(state => state.theme)}
    position="top-center"
    containerAriaLabel={useStrings().notices}
    offset={52}
    // One below the other: folded into a pile, a long one would stand out behind a short one, without its words.
    expand
    gap={6}
    style={COLORS}
    toastOptions={{
      style: NOTICE,
      actionButtonStyle: { background: 'var(--accent)', color: 'var(--accent-foreground)' },
    }}
  />
)
