/*
 * Turns failure codes of downloads and uploads into words of the member's language, with a general
 * phrase for codes the tables do not know.
 */
import type { Strings } from '../words/tables'

/**
 * Own keys alone count, so a code like 'toString' gets the fallback and not an inherited function.
 */
const wordFor = <Words extends Record<string, string>>(words: Words, code: string, other: keyof Words) =>
  Object.hasOwn(words, code) ? words[code]! : words[other]!

export const downloadFailure = ({ failures, gallery }: Strings, code: string): string =>
  code === 'no-effect' || code === 'disk-full' || code === 'no-root'
    ? failures[code]
    : wordFor(gallery.downloadFailed, code, 'broken')

export const uploadFailure = ({ gallery }: Strings, code: string): string =>
  wordFor(gallery.uploadFailed, code, 'failed')
