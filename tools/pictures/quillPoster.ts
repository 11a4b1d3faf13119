// The poster that the tutorial plays on: a word that hides behind a monster, and a ball that can roll.

import { chance } from '../../desktop/main/kit/pictures/weave'
import { type Scene, text, thing, words } from './layers'

/** An outline of tufts around an ellipse. */
function fur(cx: number, cy: number, rx: number, ry: number, tufts: number, depth: number, seed: number) {
  // Each tuft takes two numbers from this sequence, the tip before the lean, so one more draw or
  // another order reshapes the outline of every seed. The two feet have the same measures and
  // differ by their seeds, 8 and 9.
  const random = chance(seed)
  // `turn` counts rounds, not radians: 0 is the rightmost point and 0.25 the lowest, as y grows
  // downwards. `out` lengthens both radii: for the body, 26 moves the rightmost point from 956 to
  // 982.
  const place = (turn: number, out: number) => {
    const angle = turn * 2 * Math.PI
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
    // The sign is put back afterwards because a negative number to a fractional power is NaN. At
    // an eighth of a turn 0.707 becomes 0.742, while 0 and 1 stay, so the shape bulges without
    // passing its radii.
    const round = (value: number) => Math.sign(value) * Math.abs(value) ** 0.86 // fuller than an ellipse
    return `${(cx + round(cos) * (rx + out)).toFixed(1)} ${(cy + round(sin) * (ry + out)).toFixed(1)}`
  }
  let path = `M${place(0, 0)}`
  for (let tuft = 0; tuft < tufts; tuft++) {
    // With 0.5 from random() a depth of 26 gives a tip of 26; 0 would give 15.6.
    const tip = depth * (0.6 + 0.8 * random())
    // Above 0.8 the tip passes the control point of the falling curve, and the tuft hangs over a
    // little.
    const lean = 0.55 + 0.3 * random()
    // This curve climbs from the edge to the tip; the next falls back to the edge, exactly where
    // the following tuft starts.
    path += `Q${place((tuft + 0.12) / tufts, tip * 0.75)} ${place((tuft + lean) / tufts, tip)}`
    path += `Q${place((tuft + 0.8) / tufts, depth * 0.15)} ${place((tuft + 1) / tufts, 0)}`
  }
  // The last tuft ends at turn 1, which rounds to the point of turn 0, so closing the path leaves
  // no gap.
  return `${path}Z`
}

/**
 * All measures are shares of r. With r = 92 the iris has a radius of 53 and sits 13 to the right
 * and 18 up, still inside the white. The shift is not mirrored, so both eyes look the same way.
 */
const EYE = (x: number, y: number, r: number) => `
  <circle cx="${x}" cy="${y}" r="${r}" fill="#fffdf6"/>
  <circle cx="${x + r * 0.14}" cy="${y - r * 0.2}" r="${r * 0.58}" fill="#3a1f5c"/>
  <circle cx="${x + r * 0.14}" cy="${y - r * 0.2}" r="${r * 0.34}" fill="#1c0d33"/>
  <circle cx="${x + r * 0.36}" cy="${y - r * 0.44}" r="${r * 0.18}" fill="#fff"/>`

/**
 * Drawn with its root at 0,0, so that a transform can place it. Its gradient `horn` is defined in
 * MONSTER, and it has no fill of its own elsewhere.
 */
const HORN = `
  <path d="M0 0C-10 -70 -52 -112 -104 -128C-92 -66 -96 -20 -84 34Z" fill="url(#horn)"/>
  <path d="M-12 -46C-40 -42 -66 -34 -92 -14M-40 -88C-58 -84 -78 -74 -95 -60" stroke="#43207a" stroke-width="9" fill="none" stroke-linecap="round"/>`

/**
 * The order is the stacking: horns, arm and feet come before the coat, which covers where they
 * join the body, and the two fingers come last, over the stem they hold. The second horn is
 * turned, then mirrored, then moved; 424 and 776 lie equally far from the middle at 600.
 */
const MONSTER = `
  <defs>
    <radialGradient id="coat" cx=".42" cy=".22" r=".95">
      <stop stop-color="#4fe0c4"/><stop offset=".45" stop-color="#1fb5ab"/><stop offset="1" stop-color="#0b6a84"/>
    </radialGradient>
    <radialGradient id="belly" cx=".5" cy=".3" r=".8">
      <stop stop-color="#d9fbe6"/><stop offset="1" stop-color="#7fdcc4"/>
    </radialGradient>
    <linearGradient id="horn" x1="0" y1="0" x2="1" y2="1"><stop stop-color="#a97af0"/><stop offset="1" stop-color="#6a35b8"/></linearGradient>
    <linearGradient id="arm" x1="0" y1="0" x2="0" y2="1"><stop stop-color="#3bcdb8"/><stop offset="1" stop-color="#12889a"/></linearGradient>
  </defs>
  <g transform="translate(424 704) rotate(-8)">${HORN}</g>
  <g transform="translate(776 704) scale(-1 1) rotate(-8)">${HORN}</g>
  <path d="M300 1120C190 1080 120 960 150 842C196 826 232 842 240 880C248 952 306 1000 372 1010Z" fill="url(#arm)"/>
  <path d="${fur(196, 838, 56, 52, 13, 13, 5)}" fill="#3bcdb8"/>
  <circle cx="256" cy="872" r="46" fill="#33c6b4"/>
  <path d="${fur(430, 1450, 120, 56, 22, 14, 8)}" fill="#0f8496"/>
  <path d="${fur(770, 1450, 120, 56, 22, 14, 9)}" fill="#0f8496"/>
  <path d="${fur(600, 1060, 356, 390, 68, 26, 3)}" fill="url(#coat)"/>
  <ellipse cx="600" cy="1252" rx="214" ry="176" fill="url(#belly)"/>
  <g fill="#0d7f92" opacity=".5">
    <ellipse cx="318" cy="1096" rx="30" ry="42" transform="rotate(14 318 1096)"/><ellipse cx="352" cy="1196" rx="20" ry="28"/>
    <ellipse cx="888" cy="1080" rx="28" ry="40" transform="rotate(-14 888 1080)"/><ellipse cx="858" cy="1172" rx="18" ry="26"/>
    <ellipse cx="600" cy="716" rx="36" ry="18"/><ellipse cx="664" cy="742" rx="18" ry="10"/><ellipse cx="540" cy="744" rx="16" ry="9"/>
  </g>
  ${EYE(488, 872, 92)}${EYE(712, 872, 92)}
  <path d="M392 776C430 742 494 736 540 764M660 764C706 736 770 742 808 776" stroke="#0b5f78" stroke-width="20" fill="none" stroke-linecap="round"/>
  <path d="M424 1010C520 1046 680 1046 776 1010C770 1112 690 1168 600 1168C510 1168 430 1112 424 1010Z" fill="#4b1242"/>
  <path d="M500 1130C540 1084 660 1084 700 1130C672 1156 636 1168 600 1168C564 1168 528 1156 500 1130Z" fill="#ff6f7d"/>
  <path d="M452 1019L492 1030L476 1074ZM548 1036L600 1038L574 1084ZM652 1036L708 1029L686 1076Z" fill="#fffdf6"/>
  <circle cx="376" cy="968" r="34" fill="#f7a1b0" opacity=".85"/><circle cx="824" cy="968" r="34" fill="#f7a1b0" opacity=".85"/>
  <path d="M190 836L112 690" stroke="#4a2470" stroke-width="10" stroke-linecap="round"/>
  <path d="M172 806C86 776 36 690 44 560C122 592 184 676 190 796Z" fill="#8a56d8"/>
  <path d="M178 800C140 720 96 640 48 566M120 690L76 684M146 738L92 738M116 684L128 636M150 742L168 690" stroke="#4a2470" stroke-width="6" fill="none" stroke-linecap="round"/>
  <g fill="#3bcdb8"><ellipse cx="176" cy="822" rx="22" ry="15" transform="rotate(-24 176 822)"/><ellipse cx="188" cy="850" rx="24" ry="15" transform="rotate(-20 188 850)"/></g>`

/**
 * Overlaps the monster's side and right foot, so it has to be a later layer than MONSTER.
 */
const BALL = `
  <defs><radialGradient id="ball" cx=".36" cy=".28" r=".8">
    <stop stop-color="#fff3a3"/><stop offset=".45" stop-color="#ffd12e"/><stop offset="1" stop-color="#f29a12"/>
  </radialGradient></defs>
  <circle cx="964" cy="1392" r="138" fill="url(#ball)"/>
  <ellipse cx="914" cy="1360" rx="17" ry="27" fill="#4a2508"/><ellipse cx="1012" cy="1360" rx="17" ry="27" fill="#4a2508"/>
  <path d="M884 1420C912 1482 1014 1482 1044 1420" stroke="#4a2508" stroke-width="17" fill="none" stroke-linecap="round"/>
  <ellipse cx="902" cy="1302" rx="36" ry="17" fill="#fff" opacity=".7" transform="rotate(-34 902 1302)"/>`

/**
 * Drawn around 0,0, so the turn of 14 degrees is about the middle of the glass. The socket starts
 * at 92 and the glass, painted over it, ends at 96, which leaves no seam.
 */
const BULB = `
  <defs><radialGradient id="glass" cx=".4" cy=".35" r=".75">
    <stop stop-color="#fffbe0"/><stop offset=".6" stop-color="#ffe277"/><stop offset="1" stop-color="#ffbf3d"/>
  </radialGradient></defs>
  <g transform="translate(1070 900) rotate(14)">
    <path d="M-34 92H34V128C34 146 18 154 0 154C-18 154 -34 146 -34 128Z" fill="#4a2470"/>
    <path d="M-34 108H34M-34 128H34" stroke="#8f63bd" stroke-width="7"/>
    <path d="M0 -84C52 -84 84 -46 84 -2C84 44 46 54 38 96H-38C-46 54 -84 44 -84 -2C-84 -46 -52 -84 0 -84Z" fill="url(#glass)" stroke="#4a2470" stroke-width="9" stroke-linejoin="round"/>
    <path d="M-18 92C-14 50 -34 26 -26 14C-14 0 -6 24 0 24C6 24 14 0 26 14C34 26 14 50 18 92" fill="none" stroke="#e07b1c" stroke-width="8" stroke-linecap="round"/>
    <path d="M-56 -12C-54 -36 -40 -52 -20 -58" fill="none" stroke="#fff" stroke-width="11" stroke-linecap="round"/>
  </g>`

/**
 * Later layers lie over earlier ones: the word stands before the monster in the list and so behind
 * it in the picture. Each layer is drawn whole, even where another covers it, so a thing that
 * moves away uncovers finished drawing.
 */
export const quill: Scene = {
  width: 1200,
  height: 1600,
  file: 'png',
  layers: [
    {
      svg: `<defs><radialGradient id="sky" cx=".5" cy=".38" r=".95">
        <stop stop-color="#ffb35c"/><stop offset=".5" stop-color="#ff7259"/><stop offset="1" stop-color="#c93a72"/>
        </radialGradient></defs><rect width="1200" height="1600" fill="url(#sky)"/>`,
    },
    {
      svg: text('QUILL', 600, 730, 560, 'Anton', '#fff3d6', 'text-anchor="middle" letter-spacing="6"'),
      element: words('flower', 'QUILL'),
    },
    { svg: MONSTER, element: thing('Monster', '怪兽') },
    {
      svg: text(
        'Every big idea needs a',
        600,
        140,
        66,
        'Poppins',
        '#4a2470',
        'text-anchor="middle" font-weight="600"',
      ),
      element: words('regular', 'Every big idea needs a', '小字'),
    },
    {
      svg: text('and a little monster', 64, 1572, 50, 'Baloo 2', '#ffd9a8', 'font-weight="800"'),
      element: words('regular', 'and a little monster', '落款'),
    },
    { svg: BULB, element: thing('Light bulb', '灯泡') },
    { svg: BALL, element: thing('Smiley ball', '笑脸球') },
  ],
}
