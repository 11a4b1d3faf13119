// Signing in happens in the system's browser. It ends by itself when the browser opens the app again, or with a code
// that the member copies from there.
import { ExternalLink, LoaderCircle, TriangleAlert } from 'lucide-react'
import { type FormEvent, Fragment, type ReactNode, useEffect, useRef, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { asString } from '../../../../shared/narrow'
import type { NamesLanguage, ServerAnswer } from '../../../bridge/account'
import { LogoTile, Strokes } from '../components/Logo'
import { UsageNotes } from '../components/UsageNotes'
import { Button } from '../components/ui/button'
import { Dialog, DialogContent, DialogTitle } from '../components/ui/dialog'
import { Input } from '../components/ui/input'
import { buttonsOverPage, isWindows } from '../lib/platform'
import { choosePrefs } from '../settings/choosePrefs'
import { type AppState, useStore } from '../state/appState'
import { bridge } from '../state/bridge'
import { useLang } from '../state/lang'
import { askMe, asMember, memberIs } from '../state/member'
import { UpdateEntry } from '../updates/UpdateEntry'
import { useFailureText, useStrings } from '../words/useStrings'

/**
 * Takes a sign-in from the button to a stored member. `openBrowser` starts it through the bridge,
 * and a 200 turns on `waiting`, which swaps the start button for the waiting line and its smaller
 * buttons. The result comes either through `onWebSignedIn` or as the answer to a code sent by
 * `sendCode`, and both routes end in `finish`. From there the member goes into the page's shared
 * state. `busyWith` wraps the calls made from here, and `cancel` puts the form back to its start
 * while a call may still be running.
 */
export function Login() {
  const t = useStrings()
  const lang = useLang()
  const notice = useStore(state => state.notice)
  const offline = useStore(state => state.offline)
  const failureText = useFailureText()
  /** Kept as it came: its words follow the language. */
  const [refused, setRefused] = useState<ServerAnswer | null>(null)
  // True only while a call to the core is unanswered. Once the browser is open it is false again
  // and `waiting` takes over, so the code can be sent.
  const [busy, setBusy] = useState(false)
  // Stays true through a failed attempt to reach the server, so the member can send the code again
  // without starting over.
  const [waiting, setWaiting] = useState(false)
  // Counts only together with `waiting`: the code field shows when both are true.
  const [pasting, setPasting] = useState(false)
  const [code, setCode] = useState('')
  /** Grows with every cancel: an answer to what was cancelled no longer counts. */
  const attempt = useRef(0)

  // Runs while drawing, so a kept answer changes its words with the language. Status 0 goes first
  // because no server wrote that answer. The fallback goes along with the server's code and text:
  // a 500 with an empty body passes two empty strings and `t.failed(500)`.
  function failureOf({ status, json }: ServerAnswer) {
    if (status === 0) return t.offline
    const fallback = status === 403 ? t.disabled : t.failed(status)
    return failureText(asString(json.code), asString(json.error), fallback)
  }

  /** Null when the member has cancelled meanwhile. */
  async function busyWith(call: Promise<ServerAnswer>) {
    // Read before the wait and compared after it. If `cancel` raises the count from 0 to 1 in
    // between, 0 no longer equals 1 and the answer is dropped.
    const asked = attempt.current
    setBusy(true)
    // Takes the last failure off the screen, so it can't be read as the result of the new call.
    setRefused(null)
    try {
      const answer = await call
      return asked === attempt.current ? answer : null
    } finally {
      // In `finally`, so a call that throws unlocks the form too. After a cancel it stays out:
      // `cancel` has already cleared `busy`, and by now `busy` may belong to a newer call.
      if (asked === attempt.current) setBusy(false)
    }
  }

  async function openBrowser() {
    // The start button is only marked as disabled and still takes clicks, so a second click during
    // the call has to end here.
    if (busy) return
    const answer = await busyWith(bridge().webSignIn(lang))
    // A cancelled call gives null, which goes to the `else` and shows no failure. A refusal leaves
    // `waiting` as it was, since this also runs from the button that opens the browser again.
    if (answer?.status === 200) setWaiting(true)
    else setRefused(answer)
  }

  function finish(answer: ServerAnswer) {
    if (answer.status === 200) {
      // A 200 whose body holds no usable member still means signed in, so the server is asked who
      // it is.
      const member = asMember(answer.json.member)
      if (member) memberIs(member)
      else void askMe()
      return
    }
    // After any answer of the server the core has forgotten this sign-in. Without one it can still finish.
    if (answer.status !== 0) setWaiting(false)
    // Also set for status 0. The offline text then stands below the waiting line, which stays.
    setRefused(answer)
  }
  // The effect below subscribes once, on the first drawing, and would keep that drawing's
  // `finish`. Through the ref it reaches the latest one.
  const finishNow = useRef(finish)
  finishNow.current = finish
  // What `onWebSignedIn` returns becomes the effect's cleanup, so listening ends when this page
  // goes away.
  useEffect(() => bridge().onWebSignedIn(answer => finishNow.current(answer)), [])

  async function sendCode(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew, losing the
    // state held here.
    event.preventDefault()
    // Blanks alone are no code: three spaces trim to nothing and aren't sent. The trimmed text
    // serves only this check, and the core gets the code as it was typed.
    if (busy || !code.trim()) return
    const answer = await busyWith(bridge().webSignInCode(code))
    // Null after a cancel, so a late 200 for the code doesn't store a member from here.
    if (answer) finishNow.current(answer)
  }

  function cancel() {
    // Raised before anything else, so that answers still on their way no longer match. The core's
    // reply isn't awaited, and the form is back at its start at once.
    attempt.current++
    void bridge().webSignInCancel()
    setWaiting(false)
    setPasting(false)
    setCode('')
    setRefused(null)
    // Needed here because the cancelled `busyWith` leaves `busy` alone. Otherwise the start button
    // would stay locked.
    setBusy(false)
  }

  // A refusal goes before the shared `offline` flag: with both set, the alert shows the text of
  // the refusal. When `waiting` swaps the buttons, the focused one disappears, so its successor
  // takes the focus, or the code field does while `pasting` is on.
  return (
    <div className="relative flex h-full flex-col overflow-hidden">
      <Glow />
      <div
        data-ui-id="login-update"
        className={cn(
          'app-drag relative flex h-11 shrink-0 items-center justify-end px-3',
          isWindows && buttonsOverPage && 'topbar-windows',
        )}
      >
        <UpdateEntry />
      </div>
      <div className="relative flex min-h-0 flex-1 flex-col overflow-y-auto">
        <form
          data-ui-id="login"
          onSubmit={sendCode}
          className="m-auto flex w-[320px] shrink-0 flex-col items-center gap-4 py-6"
        >
          <LogoTile className="size-14 drop-shadow-md" />
          <h1 className="mb-3 font-semibold text-xl tracking-tight">Lumaquill</h1>
          {notice && <Notice notice={notice} />}
          {waiting && (
            <p
              role="status"
              data-ui-id="login-waiting"
              className="flex items-center gap-2 text-muted-foreground"
            >
              <Spinner />
              {t.webWaiting}
            </p>
          )}
          {waiting && pasting && (
            <div className="motion-in flex w-full flex-col gap-2">
              <Input
                autoFocus
                aria-label={t.webCode}
                placeholder={t.webCode}
                data-ui-id="login-web-code"
                autoComplete="off"
                spellCheck={false}
                value={code}
                // A refused code stays, and the next one takes its place.
                onFocus={({ target }) => target.select()}
                onChange={event => setCode(event.target.value)}
              />
              <Button
                type="submit"
                variant="brand"
                data-ui-id="login-web-code-submit"
                disabled={busy || !code.trim()}
                className="h-9"
              >
                {t.signIn}
              </Button>
            </div>
          )}
          {(refused || offline) && (
            <p
              role="alert"
              data-ui-id="login-error"
              className="motion-in text-balance text-center text-failure"
            >
              {refused ? failureOf(refused) : t.offline}
            </p>
          )}
          {waiting ? (
            <div className="flex w-max max-w-[calc(100vw-32px)] flex-wrap justify-center gap-x-1">
              <Button
                autoFocus={!pasting}
                variant="ghost"
                size="sm"
                data-ui-id="login-web-again"
                onClick={openBrowser}
              >
                {t.webAgain}
              </Button>
              {!pasting && (
                <Button
                  variant="ghost"
                  size="sm"
                  data-ui-id="login-web-paste"
                  onClick={() => setPasting(true)}
                >
                  {t.webPaste}
                </Button>
              )}
              <Button variant="ghost" size="sm" data-ui-id="login-web-cancel" onClick={cancel}>
                {t.webCancel}
              </Button>
            </div>
          ) : (
            <Button
              autoFocus
              variant="brand"
              size="lg"
              data-ui-id="login-web"
              // Not disabled, which would take the keyboard's place away.
              aria-disabled={busy}
              onClick={openBrowser}
              className="w-full"
            >
              {busy ? <Spinner /> : <ExternalLink />}
              {t.webSignIn}
            </Button>
          )}
        </form>
      </div>
      <Footer />
    </div>
  )
}

const Spinner = () => <LoaderCircle className="size-4 animate-spin" />

/** The logo's strokes across the window. Only their coloured edges are drawn, and none behind the form. */
const Glow = () => (
  <svg
    aria-hidden
    viewBox="300 280 652 652"
    preserveAspectRatio="xMidYMid slice"
    className="pointer-events-none absolute inset-0 size-full opacity-45 dark:opacity-35"
    style={{
      maskImage:
        'radial-gradient(closest-side, transparent 35%, black 130%), linear-gradient(black 75%, transparent 93%)',
      maskComposite: 'intersect',
    }}
  >
    <mask id="around-the-strokes">
      <rect width="1300" height="1300" fill="white" />
      <Strokes />
    </mask>
    <g mask="url(#around-the-strokes)">
      <g fill="#5AB8FF" transform="translate(-1 -1)">
        <Strokes />
      </g>
      <g fill="#FFA63D" transform="translate(1 1)">
        <Strokes />
      </g>
    </g>
  </svg>
)

function Notice({ notice }: { notice: NonNullable<AppState['notice']> }) {
  const t = useStrings()
  // Null can't get here, so whatever isn't 'elsewhere' is 'expired'. A third kind of notice would
  // show the expired text until it gets a case of its own.
  const [title, detail] =
    notice === 'elsewhere' ? [t.elsewhere, t.elsewhereDetail] : [t.expired, t.expiredDetail]
  return (
    <div
      data-ui-id="login-notice"
      className="flex w-full gap-2.5 rounded-lg border border-warning/25 bg-warning/8 px-3 py-2.5"
    >
      <TriangleAlert className="mt-0.5 size-4 shrink-0 text-warning" />
      <div>
        <p className="font-semibold">{title}</p>
        <p className="text-muted-foreground text-xs">{detail}</p>
      </div>
    </div>
  )
}

/**
 * Each name is in its own language and isn't translated, so readers find theirs whatever the
 * window speaks. The id is also the `lang` attribute and the value that is stored.
 */
const LANGUAGES: [NamesLanguage, string][] = [
  ['en', 'English'],
  ['zh', '简体中文'],
]
/**
 * The `aria-pressed` classes touch only the language buttons, as the other items never set it. The
 * space at the end of the first part keeps two class names from running together.
 */
const FOOTER_ITEM =
  'rounded px-1 py-0.5 outline-none transition-colors hover:text-foreground focus-visible:ring-2 focus-visible:ring-ring/60 ' +
  'aria-pressed:font-medium aria-pressed:text-foreground'

function Footer() {
  const t = useStrings()
  // Already resolved, never 'system'. With the setting on 'system' and a system language of
  // `zh-CN` this is `zh`, so one button is pressed and the links carry a real language.
  const lang = useLang()
  const version = useStore(state => state.version)
  const website = useStore(state => state.website)
  const [usageOpen, setUsageOpen] = useState(false)
  // For 'terms' in Chinese the address ends in `/terms?lang=zh`. The page's name is also the key
  // of its label in `t`, so a new page needs a string of the same name.
  const legalUrl = (page: 'terms' | 'privacy') => `${website}/${page}?lang=${lang}`

  // Pairs of key and item, because the key belongs on the `Fragment` that wraps the item with its
  // dot. Dots go before all but the first: six items, five dots.
  const items: [key: string, item: ReactNode][] = [
    [
      'version',
      <span key="version" className="px-1">
        Lumaquill {version}
      </span>,
    ],
    [
      'usage',
      <button key="usage" type="button" onClick={() => setUsageOpen(true)} className={FOOTER_ITEM}>
        {t.usage}
      </button>,
    ],
    ...(['terms', 'privacy'] as const).map((page): [string, ReactNode] => [
      page,
      <a key={page} href={legalUrl(page)} target="_blank" rel="noreferrer" className={FOOTER_ITEM}>
        {t[page]}
      </a>,
    ]),
    ...LANGUAGES.map(([id, name]): [string, ReactNode] => [
      id,
      <button
        key={id}
        type="button"
        lang={id}
        aria-pressed={id === lang}
        onClick={() => choosePrefs({ lang: id })}
        className={FOOTER_ITEM}
      >
        {name}
      </button>,
    ]),
  ]

  return (
    <footer className="relative flex shrink-0 flex-wrap items-center justify-center gap-x-1 px-4 py-4 text-muted-foreground text-xs">
      {items.map(([key, item], index) => (
        <Fragment key={key}>
          {index > 0 && <span aria-hidden>·</span>}
          {item}
        </Fragment>
      ))}
      <Dialog open={usageOpen} onOpenChange={setUsageOpen}>
        <DialogContent>
          <DialogTitle>{t.usage}</DialogTitle>
          <UsageNotes />
        </DialogContent>
      </Dialog>
    </footer>
  )
}
