// An effect drawn live: its own page in a frame, led by the clock of the player it lies in.
import { RotateCw } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { cn } from '../../../../kits/cn'
import type { Cue } from '../../../../shared/effectFormat'
import { isRecord } from '../../../../shared/narrow'
import { BROWSER_UNFIT } from '../../../../shared/playerPage'
import { Button } from '../components/ui/button'
import { ryAddress } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import type { FilmClock } from './clock'
import { EffectPicker } from './EffectPicker'
import { heedFlood } from './heedFlood'
import { keepKeyboard } from './keepKeyboard'
import { galleryUrl } from './pack'
import { isHarmlessReport } from './pickSession'

/** The page has its own controls in this much of its bottom. The frame is taller by it, so that they are cut off. */
export const CONTROLS_STRIP = 96
/** A page says when it listens; by then it still has its fonts and its first frame before it. */
const DRAWN_MS = 300
/** A frame or two until what a page has drawn is in sight. */
const PAINTED_MS = 40

export type LiveEffect = {
  pack: string
  /** The version of the built player; a new one loads a new page. */
  version: string
  cue: Cue
  still?: boolean
}

export function EffectOverlay(
  props: LiveEffect & {
    ratio: number
    uiId: string
    /** Without one the page plays by itself. */
    clock?: FilmClock
    pick?: boolean
    /** The clock's time at which the cue begins. */
    offset?: number
    /** It goes on running unseen. */
    hidden?: boolean
    /** The page shows its first frame. */
    onDrawn?: () => void
  },
) {
  const {
    pack,
    version,
    cue,
    still = false,
    ratio,
    uiId,
    clock,
    pick = false,
    offset = 0,
    hidden,
    onDrawn,
  } = props
  const { gallery } = useStrings()
  const [failure, setFailure] = useState<string | null>(null)
  /** A font file that did not come: the effect plays on with a font of the system. */
  const [unloaded, setUnloaded] = useState<string | null>(null)
  /** What it was stopped for. A frame that may go on can do it again without the page being told. */
  const [ended, setEnded] = useState<'tookKeyboard' | 'sentTooMuch' | null>(null)
  const [reloads, setReloads] = useState(0)
  const [hasDrawn, setHasDrawn] = useState(false)
  const address = `${galleryUrl(pack, 'live/index.html')}?v=${version}${still ? '&still' : ''}`
  const load = `${address} ${reloads}`
  // After every save the player is built anew. The old page stays in sight until the new one has drawn.
  const [shown, setShown] = useState({ pack, load })
  if (shown.pack !== pack) {
    setShown({ pack, load })
    setEnded(null)
  }
  const loads = shown.load === load || shown.pack !== pack ? [load] : [shown.load, load]
  const box = useRef<HTMLDivElement>(null)
  const frames = useRef(new Map<string, HTMLIFrameElement>())

  const newest = useRef({ cue, offset, onDrawn, pack, load })
  useLayoutEffect(() => {
    newest.current = { cue, offset, onDrawn, pack, load }
  })

  const post = (message: object) => {
    for (const { contentWindow } of frames.current.values()) contentWindow?.postMessage(message, '*')
  }
  const postTime = (time: number) =>
    post({ type: 'lumaquill-time', time: Math.max(0, time - newest.current.offset) })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the rest reads what is newest
  useLayoutEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const drawn = (from: string) => {
      const { load, pack, onDrawn } = newest.current
      if (from !== load) return
      setShown({ pack, load })
      setHasDrawn(true)
      onDrawn?.()
    }
    const onMessage = ({ source, data }: MessageEvent) => {
      const from = [...frames.current].find(([, frame]) => source && source === frame.contentWindow)?.[0]
      if (!from || !isRecord(data)) return
      const now = newest.current
      if (data.type === 'sceneforge-ready') {
        post({ type: 'sceneforge-cue', cue: now.cue })
        if (clock) postTime(clock.time)
        clearTimeout(timer)
        // Pages that were built earlier don't tell when their fonts are there.
        if (data.tellsDrawn !== true) timer = setTimeout(() => drawn(from), DRAWN_MS)
      } else if (data.type === 'lumaquill-drawn') {
        clearTimeout(timer)
        timer = setTimeout(() => drawn(from), PAINTED_MS)
      } else if (data.type === 'sceneforge-error' && clock && from === now.load) {
        const message = String(data.message)
        if (message.startsWith('font: ')) setUnloaded(message.split(': ')[1]!.split('/').at(-1)!)
        else if (!isHarmlessReport(message)) setFailure(message)
      }
    }
    addEventListener('message', onMessage)
    return () => {
      clearTimeout(timer)
      removeEventListener('message', onMessage)
    }
  }, [clock])

  // biome-ignore lint/correctness/useExhaustiveDependencies: it runs for each cue
  useLayoutEffect(() => {
    if (!clock) return
    post({ type: 'sceneforge-cue', cue })
    postTime(clock.time) // a clock that stands still would not tell it
  }, [clock, cue])
  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads nothing but the clock
  useEffect(() => clock?.onTime(postTime), [clock])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a failure belongs to the page that reported it
  useEffect(() => {
    setFailure(null)
    setUnloaded(null)
  }, [address])
  useEffect(() => {
    const stops = [
      keepKeyboard(box.current!, () => setEnded('tookKeyboard')),
      // At once: what is left for later waits behind all that the effect has sent.
      heedFlood(box.current!, () => flushSync(() => setEnded('sentTooMuch'))),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])

  return (
    <div
      data-ui-id={uiId}
      className="pointer-events-none absolute inset-0 flex items-center justify-center"
      style={{ containerType: 'size' }}
    >
      <div
        ref={box}
        className={cn('relative shrink-0 overflow-hidden', hidden && 'opacity-0')}
        style={{ aspectRatio: ratio, width: `min(100cqw, ${100 * ratio}cqh)` }}
      >
        {/* Its own copy of the page would hold up the one that is waited for. */}
        {pick && clock && hasDrawn && !ended && (
          <EffectPicker pack={pack} version={version} cue={cue} still={still} clock={clock} />
        )}
        {(ended ? [] : loads).map(key => (
          <iframe
            key={key}
            ref={frame => {
              frames.current.set(key, frame!)
              return () => void frames.current.delete(key)
            }}
            src={ryAddress(key.split(' ')[0]!)}
            title={gallery.viewLive}
            tabIndex={-1}
            sandbox="allow-scripts allow-same-origin"
            style={{
              colorScheme: 'light',
              top: -CONTROLS_STRIP,
              height: `calc(100% + ${2 * CONTROLS_STRIP}px)`,
              opacity: key === loads[0] ? 1 : 0,
            }}
            className="absolute left-0 w-full border-0"
          />
        ))}
      </div>
      {unloaded !== null && (
        <p
          data-ui-id="gallery-live-font"
          className="absolute bottom-2 left-2 z-2 wrap-anywhere max-w-[calc(100%-16px)] rounded-md bg-black/70 px-2 py-0.5 text-white text-xs"
        >
          {gallery.cannotLoad(unloaded)}
        </p>
      )}
      {(ended || failure !== null) && (
        <FailureNotice
          message={ended ? gallery[ended] : failure!}
          onReload={() => {
            setFailure(null)
            setEnded(null)
            setReloads(count => count + 1)
          }}
        />
      )}
    </div>
  )
}

function FailureNotice({ message, onReload }: { message: string; onReload: () => void }) {
  const { gallery } = useStrings()
  const missing = missingFile(message)
  const isUnfit = message === BROWSER_UNFIT
  const reason = isUnfit ? gallery.otherBrowser : message
  return (
    <div
      data-ui-id="gallery-live-notice"
      onPointerDown={event => event.stopPropagation()}
      className="pointer-events-auto absolute inset-0 z-3 flex cursor-default flex-col items-center justify-center gap-2 bg-black/75 p-4 text-center text-white"
    >
      <p className="font-medium">{isUnfit ? gallery.browserUnfit : gallery.liveFailed}</p>
      <p className="wrap-anywhere line-clamp-6 select-text text-white/70 text-xs">
        {missing ? gallery.fileMissing(missing) : reason}
      </p>
      {!isUnfit && (
        <Button variant="secondary" size="xs" data-ui-id="gallery-live-reload" onClick={onReload}>
          <RotateCw />
          {gallery.reload}
        </Button>
      )}
    </div>
  )
}

/** Effect pages report the inner address of a file that they did not get; members know it by its place in the folder. */
function missingFile(message: string): string | null {
  const address = /^(\S+) missing$/.exec(message)?.[1]
  if (!address || !URL.canParse(address)) return null
  const { pathname } = new URL(address)
  const place = pathname.slice(pathname.indexOf('/public/') + 1)
  try {
    return decodeURIComponent(place)
  } catch {
    return place // the effect's own code wrote a bare "%" into it
  }
}
