// What the sample pictures show: one of each kind that members bring.

import { chance } from '../../desktop/main/kit/pictures/weave'
import { type Scene, text, thing, words } from './layers'
import { quill } from './quillPoster'

/** Coarse or fine noise in grey and black, as surfaces and cameras have it. */
const grain = (id: string, frequency: string, strength: number, seed = 1) =>
  [0.5, 0]
    .map(
      (grey, index) => `<filter id="${id}${index}" x="0" y="0" width="100%" height="100%">
        <feTurbulence type="fractalNoise" baseFrequency="${frequency}" numOctaves="4" seed="${seed + index * 7}"/>
        <feColorMatrix values="0 0 0 0 ${grey} 0 0 0 0 ${grey} 0 0 0 0 ${grey} ${strength} 0 0 0 ${-strength * 0.42}"/>
      </filter>`,
    )
    .join('')

/** A valley in the evening. */
function valley(width: number, height: number): string {
  // `base` and `rise` are shares of the height and x is a share of the width, so a ridge stretches
  // with its scene. The meadow's clip path and its grass both ask for 0.74, 0.05 and 6: change
  // them together, or the blades no longer end where the grass does.
  const ridge = (base: number, rise: number, seed: number) => {
    const random = chance(seed)
    // 25 points make 24 steps, hence the division by 24: the first lies at x = 0 and the last at
    // the full width, 80 pixels apart in a scene 1920 wide.
    const points = Array.from({ length: 25 }, (_, index) => {
      // The sines stay within 0.75 either way. With random() from 0 to 1 the wave runs from -0.75
      // to 1.05, so base 0.6 and rise 0.16 keep the line between 0.432 and 0.72 of the height. A
      // positive wave lifts it.
      const wave =
        Math.sin(index * 0.7 + seed) * 0.5 + Math.sin(index * 1.9 + seed * 2) * 0.25 + random() * 0.3
      return `${((index / 24) * width).toFixed(0)} ${((base - rise * wave) * height).toFixed(0)}`
    })
    // Starts and ends in the lower corners, so that the fill reaches from the ridge down to the
    // bottom edge.
    return `M0 ${height}L${points.join('L')}L${width} ${height}Z`
  }
  // For rectangles over the whole scene. Those with a filter need no fill: the filters make noise
  // without using the shape they are put on, so its default black does not show.
  const all = `width="${width}" height="${height}"`
  // Painted from back to front, with the film grain over everything. The filters turn noise into
  // opacity: for the clouds it is 2.6 times the noise less 1.25, so below about 0.48 nothing shows
  // and 0.6 gives 0.31. Noise is measured in pixels and does not grow with the scene as the ridges
  // do. The ids are fixed, so a second valley in the same drawing would clash with the first.
  return `<defs>
    <linearGradient id="air" x2="0" y2="1">
      <stop stop-color="#5b86b8"/><stop offset=".45" stop-color="#f3c9a0"/><stop offset=".62" stop-color="#f6dfbd"/>
    </linearGradient>
    <linearGradient id="grass" x2="0" y2="1"><stop stop-color="#6f8a4a"/><stop offset="1" stop-color="#2f4a26"/></linearGradient>
    <filter id="cloud" x="0" y="0" width="100%" height="100%">
      <feTurbulence type="fractalNoise" baseFrequency=".0018 .007" numOctaves="5" seed="4"/>
      <feColorMatrix values="0 0 0 0 1 0 0 0 0 .96 0 0 0 0 .92 2.6 0 0 0 -1.25"/>
    </filter>
    ${grain('blades', '.05 .16', 1.5)}${grain('film', '.9', 0.25, 3)}
    <clipPath id="meadow"><path d="${ridge(0.74, 0.05, 6)}"/></clipPath></defs>
  <rect ${all} fill="url(#air)"/><rect ${all} filter="url(#cloud)" opacity=".7"/>
  <path d="${ridge(0.6, 0.16, 2)}" fill="#8697ad"/><path d="${ridge(0.66, 0.1, 3)}" fill="#5c7480"/>
  <path d="${ridge(0.74, 0.05, 6)}" fill="url(#grass)"/>
  <g clip-path="url(#meadow)"><rect ${all} filter="url(#blades0)" opacity=".5"/><rect ${all} filter="url(#blades1)" opacity=".6"/></g>
  <rect ${all} filter="url(#film0)" opacity=".4"/>`
}

/**
 * Outer and inner corners take turns, so there are twice as many corners as points. For 800, 600,
 * 270, 130 and 5 the path starts at 800.0 330.0 and goes on to 876.4 494.8, a tenth of a turn
 * further.
 */
function star(cx: number, cy: number, outer: number, inner: number, points: number): string {
  const corners = Array.from({ length: points * 2 }, (_, index) => {
    // The quarter turn taken off puts the first point at the top instead of on the right.
    const angle = (index * Math.PI) / points - Math.PI / 2
    const radius = index % 2 ? inner : outer
    return `${(cx + radius * Math.cos(angle)).toFixed(1)} ${(cy + radius * Math.sin(angle)).toFixed(1)}`
  })
  return `M${corners.join('L')}Z`
}

/**
 * Makes x the middle of the words; without it x is where they begin. Further attributes follow it
 * after a space.
 */
const MIDDLE = 'text-anchor="middle"'

/** Flat shapes: a panel with words on it, and a badge half over its edge. */
const sale: Scene = {
  width: 1080,
  height: 1350,
  file: 'png',
  layers: [
    {
      svg: `<rect width="1080" height="1350" fill="#bfe8d4"/>
        <circle cx="930" cy="1180" r="300" fill="#a9dcc6"/><circle cx="120" cy="130" r="230" fill="#a9dcc6"/>`,
    },
    {
      svg: text('Garden', 540, 320, 210, 'DM Serif Display', '#12523f', MIDDLE),
      element: words('flower', 'Garden', '大标题'),
    },
    {
      svg: '<rect x="140" y="470" width="800" height="560" rx="48" fill="#12523f"/>',
      element: thing('Panel', '底板'),
    },
    {
      svg:
        text('Open Saturday', 540, 650, 84, 'Poppins', '#fdf3d7', `${MIDDLE} font-weight="800"`) +
        text('from nine to noon', 540, 760, 64, 'Poppins', '#fdf3d7', `${MIDDLE} font-weight="600"`),
      element: words('regular', 'Open Saturday', '时间', 'Open Saturday\nfrom nine to noon'),
    },
    {
      svg: `<path d="${star(900, 1000, 170, 140, 18)}" fill="#ff7a45"/>
        <circle cx="900" cy="1000" r="112" fill="none" stroke="#fff2e0" stroke-width="6"/>`,
      element: thing('Badge', '徽章'),
    },
    {
      svg: text('50%', 900, 1032, 92, 'Anton', '#fff2e0', MIDDLE),
      element: words('flower', '50%'),
    },
  ],
}

/**
 * A jpg holds no transparency, and here the valley's sky fills the frame. The sticker's rim is its
 * own stroke, half of it inside the circle: the white reaches from radius 141 to 159.
 */
const photo: Scene = {
  width: 1920,
  height: 1280,
  file: 'jpg',
  layers: [
    { svg: valley(1920, 1280) },
    {
      svg: text('Slow evenings', 120, 300, 170, 'DM Serif Display', '#ffffff'),
      element: words('flower', 'Slow evenings', '大标题'),
    },
    {
      svg: text('a walk through the valley', 128, 1180, 60, 'Poppins', '#ffffff', 'font-weight="600"'),
      element: words('regular', 'a walk through the valley', '小字'),
    },
    {
      svg: `<circle cx="1640" cy="980" r="150" fill="#ffd84d" stroke="#fff" stroke-width="18"/>
        <path d="M1570 1000Q1640 1080 1710 1000" fill="none" stroke="#5a3a00" stroke-width="16" stroke-linecap="round"/>
        <circle cx="1590" cy="940" r="16" fill="#5a3a00"/><circle cx="1690" cy="940" r="16" fill="#5a3a00"/>`,
      element: thing('Sun sticker', '太阳贴纸'),
    },
  ],
}

/**
 * `hot` is measured on the box of the word, so it runs from yellow to pink over the letters and
 * not over the scene. It is defined in the word's own layer, which can therefore be drawn without
 * the background.
 */
const gradient: Scene = {
  width: 1600,
  height: 900,
  file: 'png',
  layers: [
    {
      svg: `<defs><linearGradient id="night" x2="1" y2="1"><stop stop-color="#10183f"/><stop offset="1" stop-color="#3b1a63"/></linearGradient></defs>
        <rect width="1600" height="900" fill="url(#night)"/>`,
    },
    {
      svg: `<defs><linearGradient id="hot" x2="0" y2="1"><stop stop-color="#ffe56b"/><stop offset="1" stop-color="#ff5d8a"/></linearGradient></defs>
        ${text('AURORA', 800, 560, 330, 'Poppins', 'url(#hot)', `${MIDDLE} font-weight="800"`)}`,
      element: words('flower', 'AURORA'),
    },
    {
      svg: text('live tonight', 800, 720, 80, 'Poppins', '#d9d4ff', `${MIDDLE} font-weight="600"`),
      element: words('regular', 'live tonight', '小字'),
    },
  ],
}

/** Words on an arc, on a slope, and seen from the side. */
const bent: Scene = {
  width: 1400,
  height: 1400,
  file: 'png',
  layers: [
    {
      svg: `<defs><radialGradient id="cream"><stop stop-color="#fff7e3"/><stop offset="1" stop-color="#f3dfb6"/></radialGradient></defs>
        <rect width="1400" height="1400" fill="url(#cream)"/>`,
    },
    {
      svg: `<path id="arc" d="M150 560Q700 190 1250 560" fill="none"/>
        <text font-family="Anton" font-size="190" fill="#c2372e" ${MIDDLE}><textPath href="#arc" startOffset="50%">SUMMER CAMP</textPath></text>`,
      element: words('flower', 'SUMMER CAMP'),
    },
    {
      svg: text('Lakeside', 300, 700, 200, 'DM Serif Display', '#1f5673'),
      onto: [
        [230, 780],
        [960, 620],
        [996, 784],
        [266, 944],
      ],
      element: words('flower', 'Lakeside'),
    },
    {
      svg: text('Adventure', 300, 700, 200, 'Poppins', '#2d7a46', 'font-weight="800"'),
      onto: [
        [180, 1060],
        [1200, 990],
        [1200, 1300],
        [180, 1200],
      ],
      element: words('flower', 'Adventure'),
    },
  ],
}

/**
 * The stroke lies half inside the outline, and `inner` is painted over that half, so 18 of the 36
 * pixels remain as a rim: a circle of radius 230 ends at 248. `inner` must repeat the outline, and
 * `shape` must bring no fill or stroke, as its own would win over those of the group.
 */
const withBorder = (shape: string, inner: string) =>
  `<g stroke="#fff" stroke-width="36" stroke-linejoin="round" fill="#fff">${shape}</g>${inner}`

/** One over the other, on wood. */
const stickers: Scene = {
  width: 1500,
  height: 1125,
  file: 'jpg',
  layers: [
    {
      svg: `<defs>${grain('wood', '.0025 .09', 1.3)}</defs><rect width="1500" height="1125" fill="#b07a48"/>
        <rect width="1500" height="1125" filter="url(#wood1)" opacity=".55"/><rect width="1500" height="1125" filter="url(#wood0)" opacity=".25"/>
        <path d="M0 281H1500M0 562H1500M0 843H1500" stroke="#5d3a1c" stroke-width="5"/>`,
    },
    {
      svg: withBorder(
        '<circle cx="480" cy="480" r="230"/>',
        `<circle cx="480" cy="480" r="230" fill="#3fa7d6"/><path d="M300 560Q390 470 480 560T660 560V620Q480 760 300 620Z" fill="#1c6e9c"/>
         <circle cx="560" cy="390" r="46" fill="#ffe27a"/>`,
      ),
      element: thing('Sea sticker', '大海贴纸'),
    },
    {
      svg: withBorder(
        `<path d="${star(800, 600, 270, 130, 5)}"/>`,
        `<path d="${star(800, 600, 270, 130, 5)}" fill="#f9c22e"/><circle cx="750" cy="590" r="18" fill="#5b3a00"/><circle cx="850" cy="590" r="18" fill="#5b3a00"/>
         <path d="M765 640Q800 676 835 640" stroke="#5b3a00" stroke-width="12" fill="none" stroke-linecap="round"/>`,
      ),
      element: thing('Star sticker', '星星贴纸'),
    },
    {
      svg: withBorder(
        '<rect x="960" y="240" width="360" height="250" rx="60"/>',
        '<rect x="960" y="240" width="360" height="250" rx="60" fill="#e4572e"/>',
      ),
      element: thing('Label', '标签'),
    },
    {
      svg: text('wow!', 1140, 402, 128, 'Baloo 2', '#fff', `${MIDDLE} font-weight="800"`),
      element: words('flower', 'wow!'),
    },
  ],
}

/**
 * The words are Chinese already, so one argument serves as both titles and as the text. The coin's
 * square is 70 wide from 505 and 1095, which centres it on the circle at 540, 1130.
 */
const chinese: Scene = {
  width: 1080,
  height: 1440,
  file: 'png',
  layers: [
    {
      svg: `<defs><linearGradient id="red" x2="0" y2="1"><stop stop-color="#c8202f"/><stop offset="1" stop-color="#8f1220"/></linearGradient></defs>
        <rect width="1080" height="1440" fill="url(#red)"/><rect x="50" y="50" width="980" height="1340" fill="none" stroke="#f2c14e" stroke-width="8"/>`,
    },
    {
      svg: text('新春', 540, 640, 420, 'Noto Serif CJK SC', '#ffe3a1', `${MIDDLE} font-weight="700"`),
      element: words('flower', '新春'),
    },
    {
      svg: text('阖家团圆 万事如意', 540, 860, 84, 'Noto Sans CJK SC', '#ffe3a1', MIDDLE),
      element: words('regular', '阖家团圆 万事如意'),
    },
    {
      svg: `<circle cx="540" cy="1130" r="140" fill="#f2c14e"/><path d="M540 1020L650 1130L540 1240L430 1130Z" fill="#c8202f"/>
        <rect x="505" y="1095" width="70" height="70" fill="#f2c14e"/>`,
      element: thing('Coin', '铜钱'),
    },
  ],
}

/** Nothing behind it. */
const clear: Scene = {
  width: 1000,
  height: 1000,
  file: 'png',
  layers: [
    { svg: '<circle cx="500" cy="520" r="360" fill="#5c4de0"/>', element: thing('Disc', '圆片') },
    {
      svg: text('hello', 500, 600, 240, 'Baloo 2', '#ffffff', `${MIDDLE} font-weight="800"`),
      element: words('flower', 'hello'),
    },
  ],
}

/**
 * Bar and words are separate elements that share the middle at 600: the bar runs from 130 to 1070.
 * Moving one in the drawing means moving the other.
 */
const phone: Scene = {
  width: 1200,
  height: 1600,
  file: 'phone',
  layers: [
    { svg: valley(1200, 1600) },
    {
      svg: '<rect x="130" y="1180" width="940" height="210" rx="36" fill="#1b1b1f"/>',
      element: thing('Bar', '字条'),
    },
    {
      svg: text('Day 3: almost there', 600, 1310, 84, 'Poppins', '#ffffff', `${MIDDLE} font-weight="600"`),
      element: words('regular', 'Day 3: almost there', '字幕'),
    },
  ],
}

/**
 * A tile holds two rows of bricks with 8 pixels of mortar. In the second row both bricks are cut
 * off at the tile's edge: 76 pixels on the right and 76 on the left of the next tile make up one
 * brick of 152. The scene takes exactly 10 by 10 tiles.
 */
const bricks: Scene = {
  width: 1600,
  height: 1200,
  file: 'jpg',
  layers: [
    {
      svg: `<defs>${grain('stone', '.12', 1.6)}<pattern id="wall" width="160" height="120" patternUnits="userSpaceOnUse">
          <rect width="160" height="120" fill="#7d6557"/><rect x="4" y="4" width="152" height="52" fill="#a3533b"/>
          <rect x="-76" y="64" width="152" height="52" fill="#98492f"/><rect x="84" y="64" width="152" height="52" fill="#98492f"/></pattern></defs>
        <rect width="1600" height="1200" fill="url(#wall)"/><rect width="1600" height="1200" filter="url(#stone1)" opacity=".45"/>
        <rect width="1600" height="1200" filter="url(#stone0)" opacity=".3"/>`,
    },
    {
      svg: text('STREET', 800, 560, 360, 'Anton', '#f7f3e8', MIDDLE),
      element: words('flower', 'STREET'),
    },
    {
      svg: '<rect x="1020" y="760" width="380" height="280" fill="#ffe98a" transform="rotate(-6 1200 900)"/>',
      element: thing('Note', '便条'),
    },
  ],
}

/** Ten things on a photo, for measuring. */
const crowd: Scene = {
  width: 2000,
  height: 1500,
  file: 'jpg',
  layers: [
    { svg: valley(2000, 1500) },
    ...['#e4572e', '#f9c22e', '#3fa7d6', '#7a4ff0', '#2d7a46', '#d94f8a', '#f28a2e', '#16697a'].map(
      (fill, index) => {
        // Four to a row: index 5 comes to 750, 980. The steps of 480 and 460 exceed the 376 that a
        // star takes with its rim, so no two touch.
        const [x, y] = [270 + (index % 4) * 480, 520 + Math.floor(index / 4) * 460]
        // Each star differs in shape as well as colour: index 0 has 5 points and an inner radius
        // of 70, index 7 has 12 and 140.
        const shape = `<path d="${star(x, y, 170, 70 + index * 10, 5 + index)}"/>`
        return {
          svg: withBorder(shape, `<g fill="${fill}">${shape}</g>`),
          element: thing(`Sticker ${index + 1}`, `贴纸 ${index + 1}`),
        }
      },
    ),
    {
      svg: text('Ten of them', 1000, 260, 190, 'Baloo 2', '#ffffff', `${MIDDLE} font-weight="800"`),
      element: words('flower', 'Ten of them', '大标题'),
    },
    {
      svg: text('and all can be moved', 1000, 1400, 90, 'Poppins', '#ffffff', `${MIDDLE} font-weight="600"`),
      element: words('regular', 'and all can be moved', '小字'),
    },
  ],
}

/**
 * `satisfies` checks every entry and still keeps the exact keys; declared as a Record<string,
 * Scene>, the object would turn SceneName into plain string.
 */
export const SCENES = {
  quill,
  sale,
  photo,
  gradient,
  bent,
  stickers,
  chinese,
  clear,
  phone,
  bricks,
  crowd,
} satisfies Record<string, Scene>
/**
 * Follows the keys above, so a scene that is added or renamed there changes this type too.
 */
export type SceneName = keyof typeof SCENES
