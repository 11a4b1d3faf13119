import type { CSSProperties } from 'react'
import { Toaster } from 'sonner'
import { useStore } from '../../store'

const COLORS = {
  '--normal-bg': 'var(--popover)',
  '--normal-text': 'var(--popover-foreground)',
  '--normal-border': 'var(--border)',
  '--border-radius': '10px',
  fontFamily: 'inherit',
} as CSSProperties

/** The one host of the page's notices. */
export const Toaster2 = () => (
  <Toaster theme={useStore(state => state.theme)} position="top-center" offset={52} style={COLORS} />
)
