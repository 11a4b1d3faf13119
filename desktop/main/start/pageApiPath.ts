const REFUSED = /^\/api\/(admin|local-ai|auth\/desktop)|^\/api\/(records|login|logout|auth\/email\/verify)$/

/** The path and query that a page may call, or null. Tested as the server will read it, dot segments resolved. */
export function pageApiPath(path: unknown, server: string): string | null {
  if (typeof path !== 'string' || !path.startsWith('/api/')) return null
  if (!URL.canParse(path, server)) return null
  const { origin, pathname, search } = new URL(path, server)
  if (origin !== new URL(server).origin || !pathname.startsWith('/api/')) return null
  const read = plain(pathname)
  if (/\/\/|\\|\/\.\.?(\/|$)/.test(read) || REFUSED.test(read)) return null
  return pathname + search
}

// "/api/%61dmin" reaches the same place on the server as "/api/admin".
function plain(pathname: string): string {
  try {
    return decodeURIComponent(pathname)
  } catch {
    return pathname // no valid address: the server refuses it
  }
}
