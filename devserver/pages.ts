// What the server shows in a browser: approving a sign-in, the account page, terms and privacy.

import type { Accounts } from './accounts'
import type { Credits } from './credits'
import type { Account } from './members'
import { page, type Routes } from './routes'

type Lang = 'en' | 'zh'

/**
 * Both languages need the same keys, since every page picks one half and reads from it by name.
 * The texts go into the HTML as they stand: a "<" or "&" in them would be read as markup.
 */
const words = {
  en: {
    signIn: 'Sign in to Lumaquill',
    choose: 'Choose the account this computer should use.',
    approve: 'Continue to Lumaquill',
    admin: 'Admin',
    disabled: 'Disabled',
    done: 'You’re signed in',
    doneHint:
      'Lumaquill should come to the front by itself. If it doesn’t, copy this code into its sign-in window.',
    copyHint: 'Copy this code into the sign-in window of Lumaquill.',
    code: 'Sign-in code',
    copy: 'Copy code',
    copied: 'Copied',
    open: 'Open Lumaquill',
    expired: 'This sign-in has expired',
    expiredHint: 'Go back to Lumaquill and choose “Sign in with your browser” again.',
    account: 'Your account',
    accountHint: 'Change the password or close the account. Either ends its sign-in on every computer.',
    login: 'E-mail or user name',
    password: 'Password',
    newPassword: 'New password (8 characters or more)',
    change: 'Change password',
    close: 'Close account',
    closeHint: 'The account can no longer be signed in to. Files on your computers stay where they are.',
    wrong: 'The account or the password is not right.',
    short: 'The new password needs 8 characters or more.',
    changed: 'The password is changed. Sign in to Lumaquill again.',
    closed: 'The account is closed.',
    dev: 'Development server. ',
    devHint: 'Its accounts are made up, and their password is “lumaquill”.',
    about: 'Effects from the videos you like',
    aboutText: 'Lumaquill finds the titles, captions and stickers in a video and makes them yours to use.',
    terms: 'Terms of use',
    termsText: [
      'This is the development server of Lumaquill. It runs on this computer, for building and trying out the application.',
      'Its accounts, credits and AI are stand-ins. Nothing here is sold, and nothing is sent anywhere else.',
    ],
    privacy: 'Privacy',
    privacyText: [
      'Everything this server is sent (stills, texts, results and reports) stays in its data folder on this computer.',
      'Delete that folder and it is gone.',
    ],
  },
  zh: {
    signIn: '登录 Lumaquill',
    choose: '选择这台电脑要使用的账号。',
    approve: '继续前往 Lumaquill',
    admin: '管理员',
    disabled: '已停用',
    done: '登录成功',
    doneHint: 'Lumaquill 会自动回到前台。如果没有，请把登录码复制到它的登录窗口。',
    copyHint: '请把这个登录码复制到 Lumaquill 的登录窗口。',
    code: '登录码',
    copy: '复制登录码',
    copied: '已复制',
    open: '打开 Lumaquill',
    expired: '这次登录已失效',
    expiredHint: '请回到 Lumaquill，重新选择“用浏览器登录”。',
    account: '你的账号',
    accountHint: '修改密码或注销账号后，所有电脑上的登录都会结束。',
    login: '邮箱或用户名',
    password: '密码',
    newPassword: '新密码（至少 8 个字符）',
    change: '修改密码',
    close: '注销账号',
    closeHint: '注销后不能再登录这个账号。你电脑上的文件会原样保留。',
    wrong: '账号或密码不对。',
    short: '新密码至少需要 8 个字符。',
    changed: '密码已修改，请重新登录 Lumaquill。',
    closed: '账号已注销。',
    dev: '开发服务器。',
    devHint: '这里的账号都是虚构的，密码是“lumaquill”。',
    about: '喜欢的视频特效，拿来就用',
    aboutText: 'Lumaquill 找出视频里的标题、字幕和贴纸，做成你自己的特效。',
    terms: '使用条款',
    termsText: [
      '这是 Lumaquill 的开发服务器，只在这台电脑上运行，用来开发和试用应用。',
      '这里的账号、点数和 AI 都是替身。不销售任何东西，也不会把任何内容发到别处。',
    ],
    privacy: '隐私',
    privacyText: [
      '这台服务器收到的一切（画面、文字、结果和报告）都留在本机的数据文件夹里。',
      '删除那个文件夹，内容也就没有了。',
    ],
  },
}

/**
 * Each handler works out the language, asks `accounts` and wraps the result with `layout`, mostly
 * by way of `notice` or `accountPage`. The language is not remembered between requests: links
 * carry it in their query and forms in a hidden field.
 */
export function pageRoutes({ accounts, credits }: { accounts: Accounts; credits: Credits }): Routes {
  // Without a waiting request there is nothing to approve, so the visitor gets a 410 notice in
  // place of the form.
  const signIn = (lang: Lang, request: string) => {
    const t = words[lang]
    if (!accounts.isWaiting(request)) return page(notice(lang, t.expired, t.expiredHint), 410)
    // The first row is checked beforehand, so the form can be sent without a click on any account.
    // Disabled accounts are listed too, with their mark.
    const rows = accounts
      .all()
      .map((account, index) => accountRow(account, credits, { lang, first: index === 0 }))
    // The form posts to an address without a query, so the request and the language travel in
    // hidden fields. `request` came from the address and is escaped for the attribute.
    return page(
      layout(
        lang,
        t.signIn,
        `<p class="hint">${t.choose}</p>
        <form method="post" action="/desktop">
          <input type="hidden" name="request" value="${asHtml(request)}">
          <input type="hidden" name="lang" value="${lang}">
          <fieldset><legend class="hidden">${t.choose}</legend>${rows.join('')}</fieldset>
          <button class="main" id="approve">${t.approve}</button>
        </form>`,
      ),
    )
  }

  return {
    beside: {
      'GET /desktop': ({ query }) => signIn(langOf(query), query.get('request') ?? ''),
      'POST /desktop': async ({ form, headers }) => {
        const answers = await form()
        const lang = langOf(answers)
        const t = words[lang]
        // A missing field becomes '' and is left to `approve` to judge. What comes back is either
        // nothing or the code and link that `backToApp` shows.
        const approved = accounts.approve(answers.get('request') ?? '', answers.get('account') ?? '')
        // Scripts that sign in without a browser ask for the code as JSON.
        if (headers.accept === 'application/json') return approved ?? {}
        // Only page visitors get this far. A caller whose accept header is exactly
        // `application/json` has been answered above, with an empty object if the approval failed.
        if (!approved) return page(notice(lang, t.expired, t.expiredHint), 410)
        return page(layout(lang, t.done, backToApp(lang, approved)))
      },
      'GET /': ({ query }) => {
        const lang = langOf(query)
        const t = words[lang]
        // Each name serves twice, as the path of a route below and as the key of its label in
        // `words`, so a new link needs both.
        const links = (['account', 'terms', 'privacy'] as const).map(
          to => `<a class="quiet" href="/${to}?lang=${lang}">${t[to]}</a>`,
        )
        const body = `<p class="hint">${t.aboutText}</p><nav>${links.join('')}</nav>`
        return page(layout(lang, t.about, body))
      },
      'GET /account': ({ query }) => page(accountPage(langOf(query))),
      'POST /account': async ({ form }) => {
        const answers = await form()
        const lang = langOf(answers)
        const t = words[lang]
        const account = accounts.byLogin(answers.get('login') ?? '')
        const password = answers.get('password') ?? ''
        // The order matters: the password is compared only for an account that exists and is not
        // disabled. An unknown login, a disabled account and a wrong password all end in the same
        // 403 and the same text, so the page does not tell which it was.
        const fits = account !== undefined && !account.disabled && accounts.passwordFits(account, password)
        if (!fits) return page(accountPage(lang, t.wrong), 403)
        // `do` is the value of the button that was pressed. Anything other than "close" goes on to
        // the change of password.
        if (answers.get('do') === 'close') {
          // Closing keeps the record and only marks it disabled; from then on the check above
          // turns the account away here.
          accounts.update(account.id, { disabled: true })
          return page(notice(lang, t.closed, t.closeHint))
        }
        const next = answers.get('next') ?? ''
        // Checked only now because closing needs no new password. A missing field counts as '', so
        // it is refused like one of 7 characters; 8 are enough.
        if (next.length < 8) return page(accountPage(lang, t.short), 400)
        accounts.changePassword(account, password, next)
        return page(notice(lang, t.account, t.changed))
      },
      'GET /terms': ({ query }) => {
        const lang = langOf(query)
        // Each text of the list becomes a paragraph of its own.
        return page(notice(lang, words[lang].terms, ...words[lang].termsText))
      },
      'GET /privacy': ({ query }) => {
        const lang = langOf(query)
        return page(notice(lang, words[lang].privacy, ...words[lang].privacyText))
      },
    },
  }
}

/**
 * Only an exact "en" gives English; a missing, unknown or capitalised value gives Chinese. Posted
 * forms are read through it as well as queries.
 */
const langOf = (query: URLSearchParams): Lang => (query.get('lang') === 'en' ? 'en' : 'zh')

/**
 * Turns each sign into its numeric reference, "<" into "&#60;" for example. Both quotes are
 * covered, so the result also fits inside an attribute. It must be applied just once: a second
 * pass would escape the "&" of the references and show them as text.
 */
const asHtml = (text: string) => text.replace(/[&<>"']/g, sign => `&#${sign.charCodeAt(0)};`)

/**
 * One choice of the sign-in form. The label encloses its radio button, so a click anywhere on the
 * row selects it, and the style hides the button itself by opacity, which leaves it reachable by
 * keyboard.
 */
function accountRow(account: Account, credits: Credits, { lang, first }: { lang: Lang; first: boolean }) {
  const t = words[lang]
  // Disabled goes before admin, so a disabled admin shows only the former. Inside this function
  // the name hides the `mark` that holds the icon's strokes.
  const mark = account.disabled ? t.disabled : account.role === 'admin' ? t.admin : ''
  const balance = credits.balance(account.id)
  // A disabled account shows no balance. Its '' is filtered out before joining, so no lone dot
  // follows the e-mail address.
  const facts = [account.email, account.disabled ? '' : `${balance} ${lang === 'en' ? 'credits' : '点数'}`]
  // The face shows the first character of the name. Spreading the name splits it by code points,
  // so a character made of two UTF-16 units is not cut in half.
  return `<label class="account${account.disabled ? ' off' : ''}">
    <input type="radio" name="account" value="${account.id}"${first ? ' checked' : ''}>
    <span class="face" style="--hue:${hueOf(account.id)}">${asHtml([...account.name][0] ?? '')}</span>
    <span class="who"><b>${asHtml(account.name)}</b>${mark && `<i>${mark}</i>`}<small>${asHtml(facts.filter(Boolean).join(' · '))}</small></span>
    <span class="tick"></span>
  </label>`
}

/**
 * Gives an id the same colour on every visit without storing one. The sum starts at 7 and is
 * multiplied by 31 before each character is added; the remainder is taken once at the end. For
 * "ab": 7 × 31 + 97 = 314, then 314 × 31 + 98 = 9832, and 9832 % 360 = 112.
 */
const hueOf = (id: string) => [...id].reduce((sum, sign) => sum * 31 + sign.charCodeAt(0), 7) % 360

/**
 * Hands the approved sign-in over in two ways: by the link, which the page's script clicks after
 * 400 ms, and by the code, for copying by hand.
 */
function backToApp(lang: Lang, { code, link }: { code: string; link: string }) {
  const t = words[lang]
  const isAnswered = !link.startsWith('lumaquill-local:') // a copy that runs from its source registers no links
  // The script finds this link by its id. For a local copy it is left out of the page, and the
  // `?.` in the script then makes the timed click do nothing.
  const open = `<a class="quiet" id="open" href="${asHtml(link)}">${t.open}</a>`
  // The copied label is written with `JSON.stringify` because it lands in the script, where it has
  // to be a quoted string. It appears only after the clipboard has accepted the code, since the
  // handler waits for that first.
  return `<p class="hint">${isAnswered ? t.doneHint : t.copyHint}</p>
    <label class="field"><span>${t.code}</span><output id="code">${code}</output></label>
    <div class="row"><button class="main" id="copy" type="button">${t.copy}</button>${isAnswered ? open : ''}</div>
    <script>
      const copy = document.getElementById('copy')
      copy.onclick = async () => {
        await navigator.clipboard.writeText(document.getElementById('code').textContent)
        copy.textContent = ${JSON.stringify(t.copied)}
      }
      setTimeout(() => document.getElementById('open')?.click(), 400)
    </script>`
}

/**
 * Serves the first visit and the refusals, which pass their message as `problem`; when that is ''
 * the paragraph is left out. What was typed is not filled in again.
 */
function accountPage(lang: Lang, problem = '') {
  const t = words[lang]
  // Both buttons send the same form and differ only in the value of `do`. The change button has to
  // stay first, as browsers use the first submit button when Enter is pressed in a field. The new
  // password is not `required`, because that would keep the close button from sending the form
  // without one.
  return layout(
    lang,
    t.account,
    `<p class="hint">${t.accountHint}</p>${problem && `<p class="problem" role="alert">${problem}</p>`}
    <form method="post" action="/account">
      <input type="hidden" name="lang" value="${lang}">
      <label class="field"><span>${t.login}</span><input name="login" autocomplete="username" required></label>
      <label class="field"><span>${t.password}</span><input name="password" type="password" autocomplete="current-password" required></label>
      <label class="field"><span>${t.newPassword}</span><input name="next" type="password" autocomplete="new-password"></label>
      <button class="main" name="do" value="change">${t.change}</button>
      <div class="danger"><small>${t.closeHint}</small><button class="quiet" name="do" value="close">${t.close}</button></div>
    </form>`,
  )
}

/**
 * A page of plain paragraphs under a heading. The texts are not escaped here; the callers pass
 * entries of `words`.
 */
const notice = (lang: Lang, title: string, ...texts: string[]) =>
  layout(lang, title, texts.map(text => `<p class="hint">${text}</p>`).join(''))

// Three pen strokes, as on the application's icon: thin at both ends, widest in the middle.
const mark = [
  [171, 735, 751, 174],
  [155, 1070, 1096, 145],
  [495, 1063, 1077, 493],
]
  .map(([x1 = 0, y1 = 0, x2 = 0, y2 = 0]) => {
    // A point of the stroke: `part` runs from 0 at its start to 1 at its end, and `side` pushes it
    // off the line by 40 across and 41 down, roughly at right angles as the strokes rise to the
    // right. On the first stroke, `at(0.42, -1)` is 171 + 580 × 0.42 − 40 ≈ 375 and 735 − 561 ×
    // 0.42 − 41 ≈ 458.
    const at = (part: number, side: number) =>
      `${Math.round(x1 + (x2 - x1) * part + side * 40)} ${Math.round(y1 + (y2 - y1) * part + side * 41)}`
    // Goes from the starting tip along one edge to the far tip and back along the other. The tips
    // have side 0 and so no width. The order of the points matters: swapping two would make the
    // outline cross itself.
    return `M${at(0, 0)}L${at(0.42, -1)}L${at(0.62, -1)}L${at(1, 0)}L${at(0.58, 1)}L${at(0.38, 1)}Z`
  })
  .join('')

/**
 * Draws the same strokes three times, white last so that it lies over the blue and orange copies.
 * A transform applies from right to left: the point (625.5, 606), near the middle of the strokes,
 * moves to the origin, everything is halved, then it is set on the centre of the 824 square. An
 * offset of 40 therefore shows as 20. `Number` is there because the rows mix text and numbers,
 * which the types do not tell apart.
 */
const logo = `<svg viewBox="0 0 824 824" aria-hidden="true"><rect width="824" height="824" rx="184"/>${[
  ['#5AB8FF', -40, -32],
  ['#FFA63D', 40, 32],
  ['#FFF', 0, 0],
]
  .map(
    ([fill, x, y]) =>
      `<path fill="${fill}" d="${mark}" transform="translate(412 412) scale(.5) translate(${Number(x) - 625.5} ${Number(y) - 606})"/>`,
  )
  .join('')}</svg>`

/**
 * The frame around every page. `title` and `body` are inserted as HTML, so whoever builds them
 * must escape what comes from accounts or requests first.
 */
function layout(lang: Lang, title: string, body: string) {
  const t = words[lang]
  // Style and icon are written into the page, so they need no routes of their own. A colour that
  // changes in the dark is a variable set in both `:root` rules; the dark one has to come second,
  // because the two weigh the same and the later wins.
  return `<!doctype html>
<html lang="${lang === 'en' ? 'en' : 'zh-CN'}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="light dark">
<title>${title} · Lumaquill</title>
<style>
:root { --page:#f6f6f7; --card:#fff; --ink:#18181b; --soft:#6b6b76; --line:#e4e4e9; --press:#18181b; --on:#fff; --bad:#c0362c; --tint:#f4f4f6 }
@media (prefers-color-scheme: dark) {
  :root { --page:#111113; --card:#1b1b1e; --ink:#f2f2f4; --soft:#9d9daa; --line:#303036; --press:#f2f2f4; --on:#18181b; --bad:#ff8a7d; --tint:#232327 }
}
* { box-sizing:border-box }
body { margin:0; min-height:100vh; display:grid; place-items:center; padding:32px 16px; background:var(--page); color:var(--ink);
  font:15px/1.5 system-ui,-apple-system,"Segoe UI","PingFang SC","Microsoft YaHei","Noto Sans CJK SC",sans-serif }
main { width:100%; max-width:420px }
.card { padding:32px; border:1px solid var(--line); border-radius:20px; background:var(--card); box-shadow:0 1px 2px #0000000a,0 12px 40px #0000000f }
svg { display:block; width:56px; margin-bottom:20px }
h1 { margin:0 0 6px; font-size:22px; line-height:1.25; letter-spacing:-.01em; text-wrap:balance }
.hint { margin:0 0 20px; color:var(--soft); text-wrap:pretty }
.hint + .hint { margin-top:-10px }
.hint:last-child { margin-bottom:0 }
.problem { margin:0 0 16px; color:var(--bad) }
fieldset { margin:0 0 20px; padding:0; border:0; display:grid; gap:8px }
.hidden { position:absolute; width:1px; height:1px; overflow:hidden; clip-path:inset(50%) }
.account { position:relative; display:flex; align-items:center; gap:12px; padding:12px; border:1px solid var(--line); border-radius:12px; cursor:pointer }
.account:hover { background:var(--tint) }
.account input { position:absolute; opacity:0 }
.account:has(:checked) { border-color:var(--ink); box-shadow:inset 0 0 0 1px var(--ink) }
.account:has(:focus-visible), button:focus-visible, a:focus-visible, input:focus-visible { outline:3px solid #5ab8ff; outline-offset:2px }
.face { flex:none; width:38px; height:38px; border-radius:50%; display:grid; place-items:center; font-weight:600; color:#fff; background:hsl(var(--hue) 42% 46%) }
.off .face { filter:grayscale(1); opacity:.6 }
.who { flex:1; min-width:0 }
.who b { font-weight:600 }
.who i { margin-left:8px; padding:1px 7px; border-radius:99px; background:var(--tint); color:var(--soft); font-size:12px; font-style:normal }
small { display:block; color:var(--soft); font-size:13px; overflow-wrap:anywhere }
.tick { flex:none; width:18px; height:18px; border:1.5px solid var(--line); border-radius:50% }
.account:has(:checked) .tick { border:5.5px solid var(--ink) }
button, .quiet { font:inherit; font-weight:600; border-radius:10px; cursor:pointer; text-decoration:none }
.main { width:100%; padding:11px 16px; border:0; background:var(--press); color:var(--on) }
.main:hover { opacity:.88 }
.quiet { flex:none; padding:10px 14px; border:1px solid var(--line); background:none; color:var(--ink) }
.quiet:hover { background:var(--tint) }
nav { display:flex; flex-wrap:wrap; gap:8px }
.row { display:flex; gap:8px }
.row .main { flex:1 }
.field { display:block; margin-bottom:16px }
.field span { display:block; margin-bottom:5px; font-size:13px; color:var(--soft) }
.field input, output { display:block; width:100%; padding:10px 12px; border:1px solid var(--line); border-radius:10px; background:var(--tint); color:inherit; font:inherit }
output { font:14px/1.5 ui-monospace,Menlo,Consolas,monospace; overflow-wrap:anywhere; user-select:all }
.danger { display:flex; align-items:center; gap:16px; margin-top:24px; padding-top:20px; border-top:1px solid var(--line) }
.danger .quiet { color:var(--bad) }
footer { margin-top:16px; text-align:center; font-size:13px; color:var(--soft) }
</style>
</head>
<body><main><div class="card">${logo}<h1>${title}</h1>${body}</div>
<footer>${t.dev}${t.devHint}</footer></main></body>
</html>`
}
