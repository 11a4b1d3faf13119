// The sources that every effect folder carries, and the page that a build writes around them. Together they keep the
// contract by which hosts show a cue, step its frames and hear of failures; packs on the server rely on it too.

/** The page's static files lie here. An effect with a new id changes this statement alone. */
const staticBase = (id: string) => `window.remotion_staticBase=${JSON.stringify(`/${id}/public`)};`

/**
 * Only the first assignment is replaced, and a page without one comes back unchanged. The match
 * runs up to a semicolon or the end of the line and takes the semicolon with it, since the new
 * statement brings its own: with the id "b", `window.remotion_staticBase = "/a/public";` becomes
 * `window.remotion_staticBase="/b/public";`. The replacement is a function because `replace` gives
 * "$" a meaning in a plain replacement string, and an id must go in as it is.
 */
export const pointedPage = (html: string, id: string) =>
  html.replace(/window\.remotion_staticBase\s*=\s*[^;\n]*;?/, () => staticBase(id))

/** What stands in for a page reports, with `sceneforge-error`, where the browser could not keep the effect in. */
export const BROWSER_UNFIT = 'browser-unfit'

/** The version names the bundle's bytes, so that a cache never answers with an older one. */
export const livePage = (id: string, version: string) => `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<style>html,body,#root{width:100%;height:100%;margin:0;overflow:hidden;background:transparent}</style>
</head>
<body>
<div id="root"></div>
<script>
${staticBase(id)}
const report = reason => parent.postMessage({ type: 'sceneforge-error', message: String(reason) }, '*')
addEventListener('error', event => {
  if (event.message?.startsWith('ResizeObserver loop')) return // a notice of the browser, nothing has failed
  const address = event.target.src || event.target.href?.baseVal || event.target.href
  report(event.message || (address ? address + ' missing' : 'file missing'))
}, true)
addEventListener('unhandledrejection', event => report(event.reason))
</script>
<script src="live.js?v=${version}"></script>
</body>
</html>
`

/**
 * The listener is added before `sceneforge-ready` goes out, so a host can answer that message with
 * a cue at once. `flushSync` draws the new cue before the handler returns, and `__lq`, set while
 * drawing, then already belongs to it. A failed font is reported, but the catch stands before
 * `setReady`, so the effect still appears. `lumaquill-drawn` follows `shown` turning true, not
 * each later cue. A cue from 2 to 3.5 seconds at 30 fps has 45 frames; one without length still
 * gets 1, as the player needs a positive duration.
 */
export const LIVE = `import { Player, type PlayerRef } from '@remotion/player'
import { useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { AbsoluteFill, staticFile } from 'remotion'
import { Effect } from './Effect'
import { type Cue, canvas, cues, FPS, loadFonts } from './spec'

// Whoever opens the page with ?export steps the frames itself, through window.__lq.
const LQ_EXPORT = new URLSearchParams(location.search).has('export')

const tell = (message: object) => parent.postMessage(message, '*')

const Frame = ({ cue }: { cue: Cue }) => (
  <AbsoluteFill style={{ backgroundColor: 'transparent' }}>
    <Effect cue={cue} />
  </AbsoluteFill>
)

function Page() {
  const [ready, setReady] = useState(false)
  const [cue, setCue] = useState<Cue | undefined>(cues[0])
  const player = useRef<PlayerRef>(null)
  const inputProps = useMemo(() => ({ cue: cue! }), [cue])
  const shown = ready && Boolean(cue)

  useEffect(() => {
    loadFonts(staticFile)
      .catch(error => tell({ type: 'sceneforge-error', message: 'font: ' + error.message }))
      .then(() => setReady(true))
    const listen = ({ data }: MessageEvent) => {
      if (data?.type === 'sceneforge-cue') flushSync(() => setCue(data.cue))
    }
    addEventListener('message', listen)
    tell({ type: 'sceneforge-ready', tellsDrawn: true })
    return () => removeEventListener('message', listen)
  }, [])

  useEffect(() => {
    if (!shown) return
    if (!LQ_EXPORT) player.current?.play()
    tell({ type: 'lumaquill-drawn' })
  }, [shown])

  if (!ready || !cue) return null
  const frames = Math.max(1, Math.round((cue.end - cue.start) * FPS))
  Object.assign(window, {
    __lq: { cue, fps: FPS, frames, width: canvas.width, height: canvas.height, player },
  })
  return (
    <Player
      ref={player}
      component={Frame}
      inputProps={inputProps}
      durationInFrames={frames}
      fps={FPS}
      compositionWidth={canvas.width}
      compositionHeight={canvas.height}
      controls={!LQ_EXPORT}
      loop={!LQ_EXPORT}
      clickToPlay={false}
      style={{ width: '100%', height: '100%' }}
    />
  )
}

createRoot(document.getElementById('root')!).render(<Page />)
`

/** The one place in SPEC that makes a font face. The finder's picture effects write it with more. */
export const FONT_FACE = 'new FontFace(family, source)'

/**
 * This is source text in a template string: `FONT_FACE` is filled in here, and a backslash meant
 * for the written file is doubled. `resolve` and `FONTS` both go through `familyOf`, so a token
 * "serif" with a file is loaded and used as "font-serif". `part` looks its styles up at each call,
 * which lets repainted values show on the next draw. `ease` clamps progress and takes an unknown
 * name as linear, yet "ease-out-back" overshoots: 0.5 gives about 1.09. `rand` rounds keys to
 * thousandths, so 0.1 and 0.1004 give the same number, and the order of keys matters.
 */
export const SPEC = `// The values of template.json and the cues of content.json. Whatever can be changed about the effect lives in those
// two files; Effect.tsx takes it from here.
import content from '../content.json'
import template from '../template.json'

export type Cue = {
  id: string
  class: string
  start: number
  end: number
  lines?: { text: string; color?: string }[]
  [field: string]: any
}
type Template = {
  canvas?: { width?: number; height?: number; fps?: number }
  tokens?: Record<string, { value: string; file?: string }>
  parts?: Record<string, { styles?: Record<string, any> }>
}

// The part picker repaints values in this very object and draws again.
Object.assign(globalThis, { __lqTemplate: template })

const { tokens = {}, parts = {}, canvas: size } = template as Template
export const canvas = { width: 1080, height: 1920, fps: 30, ...size }
export const FPS = canvas.fps
export const cues: Cue[] = (content as { cues?: Cue[] }).cues ?? []

// A font file cannot take the place of these names: the browser has a meaning for each.
const TAKEN =
  /^((ui-)?(serif|sans-serif|monospace)|ui-rounded|system-ui|cursive|fantasy|math|emoji|fangsong|inherit|initial|unset|revert|revert-layer|default)$/i
const familyOf = (key: string) => (TAKEN.test(key) ? 'font-' + key : key)

/** "$name" stands for a token: its value, or the family under which its font file is loaded. */
export function resolve(value: any): any {
  if (Array.isArray(value)) return value.map(resolve)
  if (typeof value !== 'string' || !value.startsWith('$')) return value
  const key = value.slice(1)
  if (!Object.hasOwn(tokens, key)) throw new Error('template.json has no token ' + value)
  return tokens[key].file ? familyOf(key) : tokens[key].value
}

/** part('title')('size') is the size that template.json gives the part "title". */
export function part(name: string) {
  const stylesOf = () => (Object.hasOwn(parts, name) ? parts[name].styles : undefined)
  if (!stylesOf()) throw new Error('template.json has no part ' + name)
  return (property: string): any => {
    const styles = stylesOf()!
    if (!Object.hasOwn(styles, property)) throw new Error('template.json: ' + name + ' has no ' + property)
    return resolve(styles[property])
  }
}

export const FONTS = Object.entries(tokens).flatMap(([key, { file }]): [string, string][] =>
  file ? [[familyOf(key), file]] : [],
)
const pictures = Object.values(parts)
  .map(({ styles }) => styles?.file)
  .filter(file => typeof file === 'string' && /\\.(png|jpe?g|webp)$/i.test(file))

/** Settles when every font and picture can be drawn. Takes the address of a file in public/. */
export async function loadFonts(addressOf: (file: string) => string): Promise<void> {
  const loadFont = async (family: string, address: string) => {
    const source = 'url(' + JSON.stringify(address) + ')'
    const face = ${FONT_FACE}
    document.fonts.add(await face.load())
  }
  const loadPicture = async (address: string) => {
    const picture = new Image()
    picture.src = address
    await picture.decode()
  }
  const named = (file: string, loading: Promise<void>) =>
    loading.catch(error => {
      throw new Error(file + ': ' + error.message)
    })
  await Promise.all([
    ...FONTS.map(([family, file]) => named(file, loadFont(family, addressOf(file)))),
    ...pictures.map(file => named(file, loadPicture(addressOf(file)))),
  ])
}

const easings: Record<string, (t: number) => number> = {
  linear: t => t,
  'ease-in-quad': t => t ** 2,
  'ease-out-quad': t => 1 - (1 - t) ** 2,
  'ease-in-cubic': t => t ** 3,
  'ease-out-cubic': t => 1 - (1 - t) ** 3,
  'ease-in-out-cubic': t => (t < 0.5 ? 4 * t ** 3 : 1 - (2 - 2 * t) ** 3 / 2),
  'ease-in-out-quart': t => (t < 0.5 ? 8 * t ** 4 : 1 - (2 - 2 * t) ** 4 / 2),
  'ease-out-back': t => 1 + 2.70158 * (t - 1) ** 3 + 1.70158 * (t - 1) ** 2,
}

/** An easing by the name that template.json gives it, for a progress from 0 to 1. */
export const ease = (name: string, t: number): number =>
  (easings[name] ?? easings.linear)(Math.min(1, Math.max(0, t)))

/** A number in [0, 1) that is the same for the same keys, in every frame and on every computer. */
export function rand(...keys: number[]): number {
  const hash = keys.reduce((h, key) => Math.imul(h ^ Math.round(key * 1000), 16777619), 2166136261)
  return ((hash >>> 0) % 10000) / 10000
}
`

/** What a new effect draws until its maker writes more: nothing. Makers are known to be done by its absence. */
export const EMPTY_EFFECT = `import { AbsoluteFill } from 'remotion'
import type { Cue } from './spec'

export const Effect = ({ cue }: { cue: Cue }) => <AbsoluteFill />
`
