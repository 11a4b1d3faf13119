// Films with more light than a plain video can hold (HDR), brought to what every screen shows: Rec. 709. Up to their
// white they keep their colours; what is brighter is pressed into the little room that is left.

type Rgb = [red: number, green: number, blue: number]
export type HdrTransfer = 'hlg' | 'pq'

/** In nits. What is brighter than white is light itself: lamps, the sun and where they are mirrored. */
export type Light = { white: number; brightest: number }

/** Plain videos that were brought to HDR have their white at one of two places, and nothing above it. */
const WHITES = [100, 203] as const
/** Around sharp edges a compressed film is a little brighter than it was drawn. */
const RINGING = 1.35

export function lightOf(brightestNits: number): Light {
  const white = WHITES.find(nits => brightestNits <= nits * RINGING)
  return white ? { white, brightest: white } : { white: WHITES[1], brightest: brightestNits }
}

/** Up to this share of white, light stays as it is where something brighter has to find room. */
const KNEE = 0.7
const POINTS = 33

/** The light of one of a colour's three stored values, from 0 to 1, in nits. */
export const nitsOf = (transfer: HdrTransfer, value: number): number => {
  if (transfer === 'pq') {
    const root = value ** (32 / 2523)
    return 10_000 * (Math.max(0, root - 0.8359375) / (18.8515625 - 18.6875 * root)) ** (16_384 / 2610)
  }
  // As a screen of 1,000 nits shows it. To the letter, the last step depends on all three values together; converters
  // take each by itself, and so does this, or what they wrote would come out pale.
  const scene =
    value <= 0.5 ? value ** 2 / 3 : (Math.exp((value - 0.55991073) / 0.17883277) + 0.28466892) / 12
  return 1000 * scene ** 1.2
}

/** From the wide primaries of HDR to those of Rec. 709. */
export const plainLight = ([red, green, blue]: Rgb): Rgb => [
  Math.max(0, 1.660491 * red - 0.587641 * green - 0.07285 * blue),
  Math.max(0, -0.12455 * red + 1.1329 * green - 0.008349 * blue),
  Math.max(0, -0.018151 * red - 0.100579 * green + 1.11873 * blue),
]

/** The colour that a plain video holds for this light, each part from 0 to 1. */
function plainColor(nits: Rgb, { white, brightest }: Light): Rgb {
  const light = plainLight(nits)
  const strongest = Math.max(...light) / white
  const dimmed = strongest > 0 ? pressed(strongest, brightest / white) / strongest : 0
  return light.map(value => Math.min(1, (value / white) * dimmed) ** (1 / 2.4)) as Rgb
}

/** Straight up to the knee, then bent so that `brightest` comes to 1. */
function pressed(light: number, brightest: number): number {
  if (light <= KNEE || brightest <= 1) return light
  const a = (-(KNEE ** 2) * (brightest - 1)) / (KNEE ** 2 - 2 * KNEE + brightest)
  const b = (KNEE ** 2 - 2 * KNEE * brightest + brightest) / (brightest - 1)
  return ((b ** 2 + 2 * b * KNEE + KNEE ** 2) / (b - a)) * ((light + a) / (light + b))
}

/** The same for every colour, as a table that ffmpeg reads. It ends at the film's brightest value. */
export function colorTable(transfer: HdrTransfer, light: Light): string {
  const end = storedFor(transfer, light.brightest)
  const lights = Array.from({ length: POINTS }, (_, index) => nitsOf(transfer, (index / (POINTS - 1)) * end))
  const lines = [`LUT_3D_SIZE ${POINTS}`]
  for (const blue of lights)
    for (const green of lights)
      for (const red of lights)
        lines.push(
          plainColor([red, green, blue], light)
            .map(value => value.toFixed(4))
            .join(' '),
        )
  return `${lines.join('\n')}\n`
}

export function storedFor(transfer: HdrTransfer, nits: number): number {
  let [low, high] = [0, 1]
  for (let step = 0; step < 20; step++) {
    const middle = (low + high) / 2
    if (nitsOf(transfer, middle) < nits) low = middle
    else high = middle
  }
  return high
}
