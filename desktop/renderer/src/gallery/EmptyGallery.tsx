// What a side of the gallery shows while it has no effects: what they look like, and the way to some.
import { Compass, RotateCw, ScanSearch } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { Button } from '../components/ui/button'
import { CARD_CHECKER } from '../player/checker'
import { openTab } from '../state/appState'
import { useStrings } from '../words/useStrings'
import { loadGallery } from './store'

/**
 * Being online matters on the web side alone. There it offers the way to find effects, or a retry
 * when offline; the own side leads to the explore tab in either case.
 */
export function EmptyGallery({ web, online }: { web: boolean; online: boolean }) {
  const t = useStrings()
  const { gallery } = t
  const text = web ? (online ? gallery.empty : gallery.offline) : gallery.emptyMine
  return (
    <div
      data-ui-id="gallery-empty"
      className="flex min-h-0 flex-1 flex-col items-center justify-center gap-4 overflow-y-auto p-8 text-center text-muted-foreground"
    >
      <SampleCards />
      <p className="text-balance">{text}</p>
      {!web && (
        <Button variant="brand" data-ui-id="gallery-go-explore" onClick={() => openTab('explore')}>
          <Compass />
          {gallery.goExplore}
        </Button>
      )}
      {web && online && (
        <Button variant="outline" data-ui-id="gallery-go-find" onClick={() => openTab('get')}>
          <ScanSearch />
          {t.seg.find}
        </Button>
      )}
      {web && !online && <RetryButton />}
    </div>
  )
}

/**
 * Keeps its own busy state, so the rest of the empty view does not render again while it loads.
 */
function RetryButton() {
  const { retry } = useStrings()
  const [busy, setBusy] = useState(false)
  async function load() {
    // Disables the button, so a second click cannot start another load beside the first.
    setBusy(true)
    // A failed load is swallowed so that the next line still runs. Otherwise the button would stay
    // disabled and could not be tried again.
    await loadGallery().catch(() => {})
    setBusy(false)
  }
  return (
    <Button variant="outline" data-ui-id="gallery-retry" disabled={busy} onClick={() => void load()}>
      <RotateCw className={cn(busy && 'animate-spin')} />
      {retry}
    </Button>
  )
}

/**
 * Mere decoration, hidden from screen readers. The negative margins slide the outer cards towards
 * the middle one, which is raised and lies on top. The shapes use the coordinates of the card's
 * view box, 64 wide and 114 high.
 */
const SampleCards = () => (
  <div aria-hidden className="flex shrink-0 items-center pb-3">
    <SampleCard className="-mr-2 -rotate-8">
      <rect x="7" y="22" width="32" height="12" rx="2" fill="#ffd53d" />
      <rect x="7" y="36" width="44" height="14" rx="2" fill="#ff5a3c" />
    </SampleCard>
    <SampleCard className="z-1 -translate-y-2">
      <path
        d="M32 34l6.2 12.5 13.8 2-10 9.7 2.4 13.800L32 65.5 19.6 72l2.4-13.8-10-9.7 13.8-2z"
        fill="#ffc72e"
        stroke="#fff"
        strokeWidth="3.5"
        strokeLinejoin="round"
      />
    </SampleCard>
    <SampleCard className="-ml-2 rotate-8">
      <rect x="15" y="82" width="42" height="8" rx="4" fill="#fff" />
      <rect x="22" y="93" width="28" height="8" rx="4" fill="#fff" opacity="0.6" />
    </SampleCard>
  </div>
)

/**
 * 64 by 114 is close to 9:16, the shape of a portrait effect. The class sets the width alone and
 * the height follows: 68 px wide gives about 121 px. The ring in the background colour parts cards
 * that overlap.
 */
const SampleCard = ({ children, className }: { children: ReactNode; className: string }) => (
  <svg
    aria-hidden
    viewBox="0 0 64 114"
    className={cn('w-17 rounded-lg shadow-panel ring-3 ring-background', className)}
    style={CARD_CHECKER}
  >
    {children}
  </svg>
)
