/*
 * Runs the build tool on an effect and turns an answer without `ok: true` into a RunFailure that
 * quotes the first reported error.
 */
import { asList, asString, isRecord } from '../../../shared/narrow'
import { type Hand, RunFailure } from '../runs'

export async function build(hand: Hand, effect: string) {
  const { json } = await hand.tool('build', { effect })
  if (json.ok === true) return
  const [error] = asList(json.errors).filter(isRecord)
  throw new RunFailure('extract-unfinished', `the effect does not build: ${asString(error?.message)}`)
}
