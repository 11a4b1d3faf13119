/*
 * Shows one picture for a style, chosen from up to three sources: the made video at the style's
 * moment, the clip of the linked effect, and a still frame of the video. A source that fails to
 * load is noted in state, and the next render moves on to the one after it. When none is left, a
 * short sample of the text is drawn in the style's look, provided looks are drawn; otherwise only
 * the checkered ground remains. Video and still are cropped to the place of the style, the clip is
 * shown as it is.
 */
import { memo, useState } from 'react'
import { firstLetters } from '../../../../../shared/cutText'
import type { Box } from '../../../../../shared/server/finder'
import type { GetHubResult } from '../../../../bridge/videoResult'
import { previewUrl } from '../../gallery/items'
import { LoopClip } from '../../gallery/previews'
import { CARD_CHECKER } from '../../player/checker'
import { ryAddress } from '../../state/bridge'
import { frameUrl } from '../../state/projectMedia'
import { cropTo } from '../stage/cropTo'
import { Caption } from './Caption'
import { type MadeVideo, madeAt } from './extraction'
import { type StyleView, stillTime } from './resultModel'

/**
 * Few enough letters to stay readable at the size of a card.
 */
const SAMPLE_LETTERS = 12

/** The picture of a style on its card: the first of what there is and what loads. */
export const StylePicture = memo(function StylePicture(props: {
  projectId: string
  view: StyleView
  times: GetHubResult['times']
  made: MadeVideo | null
  /** Whether looks are drawn. */
  drawn: boolean
  /** Where it is on the video, when that is known. */
  box?: Box
  /** Width by height of the video, when that is known. */
  ratio: number | null
}) {
  const { projectId, view, times, made, drawn, ratio } = props
  const { style, linked, look, lines } = view
  // Failures are kept by address and not by kind, so when a source gets a new address it is tried
  // afresh.
  const [failed, setFailed] = useState<readonly string[]>([])
  const { frame } = style
  // Frame 0 is a valid frame, hence the test against null here and for the still.
  const seconds = frame === null ? null : stillTime(times, frame)
  const video = made && seconds !== null && madeAt(made, seconds) ? made.video : null
  const clip = linked?.effect.clip
    ? previewUrl(linked.effect.pack, linked.effect.index, linked.effect.hash)
    : null
  const still = frame === null ? null : frameUrl(projectId, frame, times)
  // The order of this list is the order of preference. If the video fails, its address joins
  // `failed` and the clip is found next; with no clip either, the still is.
  const shown = [video, clip, still].find(src => src !== null && !failed.includes(src))
  // Builds on the latest list, so two errors that come in before a render are both kept.
  const drop = () => shown && setFailed(now => [...now, shown])
  // Without a known box the crop gets a line of no height over the full width, placed at the `y`
  // of the look.
  const crop = cropTo(style.kind, props.box ?? { x: 0, y: look.y, width: 1, height: 0 }, ratio)

  return (
    <span className="absolute inset-0 block" style={{ ...CARD_CHECKER, containerType: 'size' }}>
      {shown && shown === video && (
        <video
          src={ryAddress(shown)}
          muted
          playsInline
          preload="auto"
          data-ui-id={`style-made-${style.id}`}
          className="size-full object-cover"
          style={crop}
          onLoadedMetadata={({ currentTarget }) => {
            // The seek waits for the metadata, before which the length of the video is not known.
            // `seconds` cannot be null here, because `video` is set only when it is not.
            currentTarget.currentTime = seconds!
          }}
          onError={drop}
        />
      )}
      {shown && shown === clip && (
        <LoopClip src={shown} uiId={`style-library-${style.id}`} className="size-full" onError={drop} />
      )}
      {shown && shown === still && (
        <img
          src={ryAddress(shown)}
          alt=""
          draggable={false}
          className="size-full object-cover"
          style={crop}
          onError={drop}
        />
      )}
      {!shown && drawn && (
        <Caption
          look={{ ...look, y: 0.5, size: 0.16 }}
          text={firstLetters(lines[0]?.text ?? style.title, SAMPLE_LETTERS)}
        />
      )}
    </span>
  )
})
