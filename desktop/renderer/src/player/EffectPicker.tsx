// Lies over a playing effect on its page: a click picks the thing under it, which is then outlined and named.
import { LoaderCircle } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import { toast } from 'sonner'
import type { Cue } from '../../../../shared/effectFormat'
import { ryAddress } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import type { FilmClock } from './clock'
import { galleryUrl } from './pack'
import { createPickSession, isOutlined, type PickSession } from './pickSession'
import { onTap, type PickedThing, pickedNow, pickPlanNow, shownPick, subscribePicked } from './picks'

/**
 * How long a search may last before `Looking` shows its badge.
 */
const BADGE_MS = 300

/**
 * Runs a second copy of the effect's page in a frame above the playing one and talks to it through
 * a pick session. Taps and the clock's resting times go into the session; what it is asking comes
 * back as state, while the selection comes from the shared store. The frame is loaded all along
 * but stays transparent until the selected thing can be outlined at the current time.
 */
export function EffectPicker(props: {
  pack: string
  version: string
  cue: Cue
  still: boolean
  clock: FilmClock
}) {
  const { pack, version, cue, still, clock } = props
  const { detail } = useStrings()
  const frame = useRef<HTMLIFrameElement>(null)
  // The session lives as long as the clock does, so its callbacks read the cue and the text from
  // here. A new cue or language then needs no new session.
  const newest = useRef({ cue, nothingHere: detail.nothingHere })
  const session = useRef<PickSession>(null)
  // Part of the frame's key: counting up makes React throw the frame away and load the same
  // address again.
  const [reloads, setReloads] = useState(0)
  const [asking, setAsking] = useState({ any: false, click: false })
  const [atPick, setAtPick] = useState(false)
  const selection = useSyncExternalStore(subscribePicked, pickedNow)

  const address = `${galleryUrl(pack, 'live/index.html')}?v=${version}&export&pick${still ? '&still' : ''}`

  // Runs after every render and stands before the other effects, so that `cueChanged` and a newly
  // made session already find the new cue.
  useLayoutEffect(() => {
    newest.current = { cue, nothingHere: detail.nothingHere }
  })

  // The frame tells that it listens as soon as it has loaded, so this must stand before then.
  useLayoutEffect(() => {
    const talk = createPickSession({
      clock,
      cue: () => newest.current.cue,
      // The frame is looked up at each message, since a reload or a new address puts another
      // element in its place.
      post: message => frame.current?.contentWindow?.postMessage(message, '*'),
      reload: () => setReloads(count => count + 1),
      onAsking: setAsking,
      nothingHere: () => toast(newest.current.nothingHere),
    })
    // Lets the effects for the address and the cue below reach the session without making it anew.
    session.current = talk
    const onMessage = ({ source, data }: MessageEvent) => {
      // Other frames post to this window too, so the sender is compared. The null check keeps a
      // message without a source from matching a frame that has no window.
      if (source !== null && source === frame.current?.contentWindow) talk.received(data)
    }
    // Called with every frame, yet draws anew only when the answer changes.
    const look = () =>
      setAtPick(isOutlined(pickedNow(), pickPlanNow()?.key, clock.playing ? null : clock.time))
    addEventListener('message', onMessage)
    const stops = [
      onTap((clientX, clientY) => {
        // The session gets the tap as fractions of the frame: 150 px from the left edge of a frame
        // 600 px wide is 0.25. A frame without a size is skipped, as the division would give no
        // usable number.
        const { left, top, width, height } = frame.current!.getBoundingClientRect()
        if (width > 0 && height > 0)
          talk.clicked((clientX - left) / width, (clientY - top) / height, width, height)
      }),
      clock.onTime(time => {
        look()
        // While the film plays, times pass by without the session being told; it hears of those at
        // which the clock stands.
        if (!clock.playing) talk.rested(time)
      }),
      clock.subscribe(look),
      subscribePicked(look),
    ]
    // Everything that can call into the session is taken off before the session ends.
    return () => {
      removeEventListener('message', onMessage)
      for (const stop of stops) stop()
      talk.end()
    }
  }, [clock])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another address is another page
  useLayoutEffect(() => session.current?.replaced(), [address])
  // biome-ignore lint/correctness/useExhaustiveDependencies: it runs for each cue
  useEffect(() => session.current?.cueChanged(), [cue])

  const plan = pickPlanNow()
  // While any question is open, the outline and the name tag are both held back, even if the
  // selection belongs to this time.
  const outlined = atPick && !asking.any && selection !== null
  const thing = outlined ? shownPick(selection) : undefined
  return (
    <>
      {/* biome-ignore lint/a11y/useIframeTitle: only the outlines in it are seen, and it is hidden from readers */}
      <iframe
        key={`${address} ${reloads}`}
        ref={frame}
        src={ryAddress(address)}
        title=""
        aria-hidden
        tabIndex={-1}
        sandbox="allow-scripts allow-same-origin"
        style={{ colorScheme: 'light', opacity: outlined ? 1 : 0 }}
        className="pointer-events-none absolute inset-0 z-1 size-full border-0"
      />
      {thing && <NameTag thing={thing} name={nameOf(thing, plan?.names)} />}
      {asking.click && <Looking />}
    </>
  )
}

/**
 * Places without a name are dropped and equal names appear once: three places named "Title",
 * "Title" and nothing give "Title". When no name is left the result is an empty string, for which
 * `NameTag` shows nothing.
 */
export const nameOf = (
  { places }: Pick<PickedThing, 'places'>,
  names: ReadonlyMap<string, string> = new Map(),
) => [...new Set(places.map(place => names.get(place)).filter(Boolean))].join(' · ')

function NameTag({ thing, name }: { thing: PickedThing; name: string }) {
  // Without boxes nothing is outlined, so a name would have nothing to refer to.
  if (thing.boxes.length === 0 || name === '') return null
  return (
    <span
      data-ui-id="gallery-pick-selection"
      className="motion-fade pointer-events-none absolute top-2 left-2 z-2 max-w-[calc(100%-16px)] truncate rounded-md bg-[#FFCE0A] px-2 py-0.5 font-medium text-black text-xs shadow-sm"
    >
      {name}
    </span>
  )
}

/** Most answers come sooner than anyone needs to hear of the search. */
function Looking() {
  const { detail } = useStrings()
  const [late, setLate] = useState(false)
  useEffect(() => {
    // The wait starts when the component mounts, which happens anew for each click search. An
    // answer within 300 ms unmounts it and clears the timer, so the badge never flashes up.
    const timer = setTimeout(() => setLate(true), BADGE_MS)
    return () => clearTimeout(timer)
  }, [])
  if (!late) return null
  return (
    <span
      data-ui-id="gallery-detail-picking"
      className="motion-fade pointer-events-none absolute top-2 left-2 z-2 flex items-center gap-1.5 rounded-md bg-black/70 px-2 py-0.5 text-white text-xs"
    >
      <LoaderCircle className="size-3 animate-spin" />
      {detail.picking}
    </span>
  )
}
