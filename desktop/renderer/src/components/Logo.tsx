import { cn } from '../../../../kits/cn'

/** Three slanted strokes like those of a pen, thin at both ends, drawn around the point (625.5, 606). */
export const MARK = [
  '188,735 497,492 751,191 734,174 425,417 171,718',
  '172,1070 677,660 1096,162 1079,145 574,555 155,1053',
  '512,1063 822,815 1077,510 1060,493 750,741 495,1046',
]

export const Strokes = () => MARK.map(points => <polygon key={points} points={points} />)

// The coloured copies lie a little to either side of the white one and show as its edges.
const LAYERS = [
  { fill: '#5AB8FF', x: -40, y: -32 },
  { fill: '#FFA63D', x: 40, y: 32 },
  { fill: '#FFF', x: 0, y: 0 },
]

export const LogoTile = ({ className }: { className?: string }) => (
  <svg viewBox="0 0 824 824" aria-hidden className={className}>
    <rect width={824} height={824} rx={184} />
    {LAYERS.map(({ fill, x, y }) => (
      <g
        key={fill}
        fill={fill}
        transform={`translate(412 412) scale(0.5) translate(${x - 625.5} ${y - 606})`}
      >
        <Strokes />
      </g>
    ))}
  </svg>
)

/** The mark alone, in the colour of the text around it. */
export const LogoMark = ({ className }: { className?: string }) => (
  <svg viewBox="130 110 992 992" aria-hidden fill="currentColor" className={cn('shrink-0', className)}>
    <Strokes />
  </svg>
)
