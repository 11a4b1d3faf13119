// The elements of a picture, as the project screens show them.
import { memo, useState } from 'react'
import { cn } from '../../../../../kits/cn'
import type { PictureElement } from '../../../../../shared/server/finder'
import type { EffectView } from '../../../../bridge/effects'
import type { FoundElements } from '../../../../bridge/found'
import { useGallery } from '../../gallery/store'
import { PICTURE_CHECKER } from '../../player/checker'
import type { FilmPane } from '../../player/FilmPane'
import { FILLS_PANE } from '../../player/filmLayout'
import { galleryUrl } from '../../player/pack'
import { ryAddress } from '../../state/bridge'
import { mediaUrl } from '../../state/projectMedia'
import { STROKE } from '../stage/kinds'
import { cardUrl, cardView, elementAt, elementUrl } from './pictureElements'

type OriginalPicture = {
  projectId: string
  found: FoundElements | null
  /** The elements whose outlines are drawn. */
  shown: PictureElement[]
  /**
   * An id that is not among `shown` highlights nothing.
   */
  picked: string | null
  /**
   * Hears the picture's own size in pixels once it has loaded.
   */
  onSize: (width: number, height: number) => void
}

/**
 * Builds the pane that shows the whole picture. A tap is looked up by `elementUnder` among all of
 * `shown`, whether or not their outlines are drawn.
 */
export const originalPane = (
  pane: OriginalPicture & {
    /**
     * Must be the id of the player that holds this pane, as `elementUnder` finds the pane in the
     * page by it.
     */
    uiId: string
    /**
     * When false there is no overlay, so the picture is not asked for.
     */
    here: boolean
    empty: string
    title?: string
    /** Without outlines; the elements can be picked all the same. */
    bare?: boolean
    /**
     * Without it the pane has no tap handler at all.
     */
    onPick?: (id: string) => void
  },
): FilmPane => {
  const { uiId, here, empty, title, shown, bare, onPick } = pane
  return {
    id: 'source',
    title,
    layers: [],
    checker: PICTURE_CHECKER,
    empty,
    overlay: here && <Original {...pane} shown={bare ? [] : shown} />,
    onTap:
      onPick &&
      ((x, y) => {
        // The tap comes in window coordinates. One that hits no element calls nothing, so the pick
        // stays as it was.
        const hit = elementUnder(uiId, shown, x, y)
        if (hit) onPick(hit.id)
      }),
  }
}

/**
 * The picture and its outlines let the pointer through, so that taps reach the pane.
 */
function Original({ projectId, found, shown, picked, onSize }: OriginalPicture) {
  return (
    <>
      <img
        src={ryAddress(mediaUrl(projectId))}
        alt=""
        draggable={false}
        onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => onSize(naturalWidth, naturalHeight)}
        className={cn(FILLS_PANE, 'pointer-events-none')}
      />
      {found && shown.length > 0 && <Outlines found={found} shown={shown} picked={picked} />}
    </>
  )
}

function Outlines({
  found,
  shown,
  picked,
}: { found: FoundElements } & Pick<OriginalPicture, 'shown' | 'picked'>) {
  const { width, height } = found
  // The drawing is measured in picture pixels, so strokes grow with the picture to look alike at
  // any size: 4000 by 3000 gives a unit of 4 and an outline 12 wide.
  const unit = Math.max(width, height) / 1000
  // Outlines are fractions of the picture: 0.5, 0.25 in 4000 by 3000 becomes "2000,750".
  const points = ({ outline }: PictureElement) =>
    outline.map(([x, y]) => `${x * width},${y * height}`).join(' ')
  // The picked element is drawn after the others, as later shapes cover earlier ones in SVG. Its
  // dark stroke of 9 units shows 1.5 on either side of the coloured one of 6.
  const current = shown.find(({ id }) => id === picked)
  return (
    <svg
      aria-hidden
      data-ui-id="pic-found"
      viewBox={`0 0 ${width} ${height}`}
      className={cn(FILLS_PANE, 'pointer-events-none')}
      fill="none"
      strokeLinejoin="round"
    >
      {shown.map(
        element =>
          element !== current && (
            <polygon
              key={element.id}
              points={points(element)}
              stroke={STROKE[element.kind]}
              strokeWidth={3 * unit}
            />
          ),
      )}
      {current && (
        <>
          <polygon points={points(current)} stroke="black" strokeOpacity={0.5} strokeWidth={9 * unit} />
          <polygon points={points(current)} stroke="var(--selection)" strokeWidth={6 * unit} />
        </>
      )}
    </svg>
  )
}

/** The element under a point of the window, where a player shows the picture. */
export function elementUnder(
  uiId: string,
  shown: PictureElement[],
  x: number,
  y: number,
): PictureElement | null {
  // The box is measured at each call, in the same window coordinates as the point, so scrolling
  // and resizing need no care.
  const pane = document.querySelector(`[data-ui-id="${uiId}-pane-source"]`)?.getBoundingClientRect()
  // Callers may ask about points outside the pane, such as a right click elsewhere in the player.
  if (!pane || x < pane.left || x > pane.right || y < pane.top || y > pane.bottom) return null
  // Turns the point into fractions of the pane: with the left edge at 100 and a width of 400, an x
  // of 300 gives 0.5. This holds as long as the picture fills the pane exactly.
  return elementAt(shown, (x - pane.left) / pane.width, (y - pane.top) / pane.height)
}

type ElementPicture = { projectId: string; found: FoundElements; element: PictureElement }

/** The element alone, where it stands in the picture. */
export function CutElement({ projectId, found, element }: ElementPicture) {
  // The address carries the time mark of the find, so a new find loads a new image.
  const src = ryAddress(elementUrl(projectId, found, element.id))
  // Remembers which address has loaded or failed. An answer for an earlier address does not count,
  // so a new one starts with the placeholder again without any reset.
  const [ended, setEnded] = useState<{ src: string; failed: boolean } | null>(null)
  const { failed } = ended?.src === src ? ended : { failed: false }
  // The box only places the placeholder; the cut-out is as large as the whole picture and needs no
  // offset.
  const { x, y, width, height } = element.box
  const percent = (share: number) => `${share * 100}%`
  return (
    <>
      {ended?.src !== src && (
        <span
          aria-hidden
          className="absolute rounded-md bg-white/20 motion-safe:animate-pulse"
          style={{ left: percent(x), top: percent(y), width: percent(width), height: percent(height) }}
        />
      )}
      <img
        key={src}
        src={src}
        alt={element.title}
        data-ui-id="pic-cut"
        draggable={false}
        hidden={failed}
        onLoad={() => setEnded({ src, failed: false })}
        onError={() => setEnded({ src, failed: true })}
        className={cn(FILLS_PANE, 'pointer-events-none')}
      />
    </>
  )
}

/** The element on its card: what its effect shows, else its place in the picture. */
export const ElementThumb = memo(function ElementThumb(props: ElementPicture & { effect?: string | null }) {
  // Tries the sources in order and moves on when one fails. For an unchanged effect that is the
  // cut-out, then the effect's still, then the element's place in the whole picture.
  const { projectId, found, element, effect } = props
  const view = useGallery(({ installed }) => installed.find(({ id }) => id === effect)) ?? null
  // Failures are kept by address, so a still with a new version gets its own try.
  const [failed, setFailed] = useState<readonly string[]>([])
  const cut = cardUrl(projectId, found, element.id)
  const { still, sources } = thumbSources(view, cut)
  const shown = sources.find(src => !failed.includes(src))
  // Once the whole picture is on show, `shown` is undefined and a further failure changes nothing.
  const drop = () => shown && setFailed(now => [...now, shown])

  // The card's cut-out is fitted in whole; the other sources are framed by a view box instead.
  if (shown === cut) {
    return (
      <span className="absolute inset-0 block p-1" style={PICTURE_CHECKER}>
        <img
          src={ryAddress(shown)}
          alt=""
          draggable={false}
          onError={drop}
          className="size-full object-contain"
        />
      </span>
    )
  }
  // What is shown here is either the still, framed by its own box if it has one, or the whole
  // picture, framed by the element's box.
  const isStill = shown !== undefined
  return (
    <svg
      aria-hidden
      className="absolute inset-0 size-full"
      style={PICTURE_CHECKER}
      viewBox={cardView((isStill && still?.box) || element.box, found)}
    >
      <image
        href={ryAddress(shown ?? mediaUrl(projectId))}
        width={found.width}
        height={found.height}
        preserveAspectRatio="none"
        onError={drop}
      />
    </svg>
  )
})

/** An effect that was changed no longer looks like its cut-out. */
function thumbSources(view: Pick<EffectView, 'id' | 'stills' | 'changed'> | null, cut: string) {
  // Only the first still counts. Without an effect or a still, the cut-out is the sole source.
  const still = view?.stills[0]
  const drawn = view && still ? `${galleryUrl(view.id, still.file)}?v=${still.v}` : null
  const sources = (view?.changed ? [drawn, cut] : [cut, drawn]).filter(src => src !== null)
  return { still, sources }
}
