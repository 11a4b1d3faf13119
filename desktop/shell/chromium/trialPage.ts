import { BROWSER_UNFIT } from '../../../shared/playerPage'

// Our own browsers are shut in with this server. One that the member brings keeps an effect in only if it knows the
// header `connection-allowlist`, and no browser says whether it does. So a page of ours, under the very rules of the
// effect's, first tries to get out: to the same server under another name, which nothing but that header forbids.

const TRIED = 'tried'

export const isTried = ({ searchParams }: URL) => searchParams.has(TRIED)

export function trialPage(url: URL): { rules: string; body: string } {
  const outside = new URL(url.pathname, url)
  outside.hostname = url.hostname.replace(/^\w+\./, 'outside.')
  const next = new URL(url)
  next.searchParams.set(TRIED, '')
  return {
    rules: `default-src 'none'; script-src 'unsafe-inline'; connect-src ${outside.origin}`,
    body: `<!doctype html><script>
fetch(${JSON.stringify(outside)}, { method: 'HEAD', mode: 'no-cors', cache: 'no-store' }).then(
  () => parent.postMessage({ type: 'sceneforge-error', message: '${BROWSER_UNFIT}' }, '*'),
  () => location.replace(${JSON.stringify(next)}),
)
</script>`,
  }
}
