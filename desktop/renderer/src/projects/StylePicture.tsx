/*
 * Draws the picture on a style's card from the best source that loads: the video that was made,
 * the looping clip of a library effect, then a still frame, and a sample caption when none is left
 * and looks are drawn. Each source that fails to load is remembered by its address, and the next
 * render moves on to the one after it. The made video and the still are cropped around the height
 * where the style sits, once their size is known and again when that height changes.
 */
import { memo, useLayoutEffect, useRef, useState } from 'react'
import type { GetHubResult } from '../../../bridge/contract'
import { clamp01 } from '../art/mosaic'
import { ryAddress } from '../bridge'
import { previewUrl } from '../gallery/items'
import { LoopClip } from '../gallery/previews'
import { CARD_CHECKER } from '../player/checker'
import { Caption } from './Caption'
import { type MadeVideo, madeAt } from './extraction'
import { frameUrl } from './marks'
import { type StyleView, stillTime } from './resultModel'

/**
 * Longer texts are cut to fit the small card: "Subscribe to the channel" becomes "Subscribe to".
 */
const SAMPLE_LETTERS = 12

/** Crops a picture or video so that this height of it comes into the middle of the card. */
function showMiddle(element: HTMLImageElement | HTMLVideoElement | null, middle: number) {
  // The ref is empty while a clip or a caption is shown.
  if (!element) return
  const [width, height] =
    'naturalWidth' in element
      ? [element.naturalWidth, element.naturalHeight]
      : [element.videoWidth, element.videoHeight]
  // The share of the picture's height that is visible when it fills the card's width. A square
  // card and a picture twice as high as wide give 0.5; a middle of 0.6 then gives (0.6 - 0.25) /
  // 0.5 = 0.7, so 70%. A middle of 0.9 would give 130% and is held at 100%, the lower edge.
  const inView = (element.clientHeight / element.clientWidth) * (width / height)
  // Written as a negation so that NaN leaves here too: before loading, width and height are both
  // 0. From 1 upwards the full height is in view, and 1 itself would divide by zero below.
  if (!(inView < 1)) return
  element.style.objectPosition = `50% ${clamp01((middle - inView / 2) / (1 - inView)) * 100}%`
}

/** The picture of a style on its card: the first of what there is and what loads. */
export const StylePicture = memo(function StylePicture(props: {
  projectId: string
  view: StyleView
  times: GetHubResult['times']
  made: MadeVideo | null
  /** Whether looks are drawn. */
  drawn: boolean
  /** The height of its middle on the picture, when its effect tells it. */
  middle?: number
}) {
  const { projectId, view, times, made, drawn } = props
  const { style, linked, look, lines } = view
  const [failed, setFailed] = useState<readonly string[]>([])
  const { frame } = style
  const seconds = frame === null ? null : stillTime(times, frame)
  // The made video counts only if it covers the moment of this style's still.
  const video = made && seconds !== null && madeAt(made, seconds) ? made.video : null
  const clip = linked?.effect.clip
    ? previewUrl(linked.effect.pack, linked.effect.index, linked.effect.hash)
    : null
  const still = frame === null ? null : frameUrl(projectId, frame)
  // The order of this list is the order of preference.
  const shown = [video, clip, still].find(src => src !== null && !failed.includes(src))
  const drop = () => shown && setFailed(now => [...now, shown])
  const middle = props.middle ?? look.y
  // The made video and the still share this ref, which works because at most one of them is
  // mounted; the type has to fit both elements.
  const cropped = useRef<HTMLImageElement & HTMLVideoElement>(null)
  // The effect may tell its place after its picture has loaded.
  useLayoutEffect(() => showMiddle(cropped.current, middle), [middle])

  return (
    <span className="absolute inset-0 block" style={{ ...CARD_CHECKER, containerType: 'size' }}>
      {shown && shown === video && (
        <video
          ref={cropped}
          src={ryAddress(shown)}
          muted
          playsInline
          preload="auto"
          data-ui-id={`style-made-${style.id}`}
          className="size-full object-cover"
          onLoadedMetadata={({ currentTarget }) => {
            showMiddle(currentTarget, middle)
            // The video is never started here, so the seek decides which frame the card shows. The
            // time cannot be null, since `video` is set only when there is one.
            currentTarget.currentTime = seconds!
          }}
          onError={drop}
        />
      )}
      {shown && shown === clip && (
        <LoopClip
          src={shown}
          uiId={`style-library-${style.id}`}
          className="size-full object-contain"
          onError={drop}
        />
      )}
      {shown && shown === still && (
        <img
          ref={cropped}
          src={ryAddress(shown)}
          alt=""
          draggable={false}
          className="size-full object-cover"
          onLoad={({ currentTarget }) => showMiddle(currentTarget, middle)}
          onError={drop}
        />
      )}
      {!shown && drawn && (
        <Caption
          look={{ ...look, y: 0.5, size: 0.16 }}
          text={(lines[0]?.text ?? style.title).slice(0, SAMPLE_LETTERS)}
        />
      )}
    </span>
  )
})
