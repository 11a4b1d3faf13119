/*
 * Builds the address of a call from a pattern of the contract and its values. The types read the
 * names out of the pattern, so a missing part fails to compile; at run time the values that the
 * path does not use up become the query. The result carries the `Filled` brand, which ties it to
 * its pattern.
 */
import type { Address, Filled, Pattern, QueryOf } from './contract'

/**
 * Takes one name at a time and goes on with the rest: "/api/projects/:id/scan/:index" gives "id",
 * then "/scan/:index" gives "index". A pattern without a colon ends in `never`, which asks for no
 * parts.
 */
type NamesIn<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? Name | NamesIn<`/${Rest}`>
  : Path extends `${string}:${infer Name}`
    ? Name
    : never
/**
 * Query values are typed by the GET address of the same path alone.
 */
type Parts<Path extends Pattern> = { [Name in NamesIn<Path>]: string | number } & QueryOf<
  Extract<`GET ${Path}`, Address>
>

/** Puts each part into its place in the path, and the rest behind it as the query. */
export function pathTo<Path extends Pattern>(pattern: Path, parts: Parts<Path>): Filled<Path> {
  // Keeps the order of `parts`, which becomes the order of the query.
  const left = new Map<string, unknown>(Object.entries(parts))
  const path = pattern.replace(/:(\w+)/g, (_, name: string) => {
    // Encoding keeps a value within its segment: "a/b?c" becomes "a%2Fb%3Fc" and can neither add a
    // segment nor start the query.
    const part = encodeURIComponent(String(left.get(name)))
    // What stayed here would be repeated in the query.
    left.delete(name)
    return part
  })
  // An undefined value is left out, while an empty one stays as "have=". Commas are put back
  // because they separate lists: "t_1,t&2" becomes "t_1,t%262".
  const query = [...left].flatMap(([name, value]) =>
    value === undefined ? [] : `${name}=${encodeURIComponent(String(value)).replaceAll('%2C', ',')}`,
  )
  // Without a query the list holds the path alone, so `join` adds no "?".
  return [path, ...(query.length > 0 ? [query.join('&')] : [])].join('?') as Filled<Path>
}
