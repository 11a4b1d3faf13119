/**
 * Compares texts as readers order them. One collator serves all pairs: comparing with options makes a new one for each,
 * twenty times slower. The first of a process takes a whole frame to make, so none is made before it is needed.
 */
export function textOrder(locale?: string, options?: Intl.CollatorOptions) {
  let collator: Intl.Collator | undefined
  return (left: string, right: string) => {
    collator ??= new Intl.Collator(locale, options)
    return collator.compare(left, right)
  }
}
