// The elements of a picture, as the project screens show them.
import type { FoundElements, PictureElement } from '../../../../bridge/found'
import type { Project } from '../../../../bridge/projects'
import type { FilmPane } from '../../player/FilmPane'
import { ryAddress } from '../../state/bridge'
import { mediaUrl } from '../../state/projectMedia'
import type { Work } from '../../tasks/estimate'

export const PictureResult = (_props: { project: Project; work: Work | null }) => null

/** Whether the core finds the elements of a picture. */
export const FINDS_ELEMENTS: boolean = false
type Found = FoundElements | null
export const originalPane = (pane: {
  uiId: string
  projectId: string
  here: boolean
  empty: string
  title?: string
  found: Found
  shown: PictureElement[]
  picked: string | null
  bare?: boolean
  onPick?: (id: string) => void
  onSize: (width: number, height: number) => void
}): FilmPane => ({
  id: 'source',
  title: pane.title,
  layers: [],
  checker: true,
  empty: pane.empty,
  overlay: pane.here && (
    <img
      src={ryAddress(mediaUrl(pane.projectId))}
      alt=""
      draggable={false}
      onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
        pane.onSize(naturalWidth, naturalHeight)
      }
      className="pointer-events-none absolute inset-0 size-full object-contain"
    />
  ),
})
type ElementPicture = { projectId: string; found: FoundElements; element: PictureElement }
export const CutElement = (_props: ElementPicture) => null
export const ElementThumb = (_props: ElementPicture & { effect?: string | null }) => null
/** The element under a point of the window, where a player shows the picture. */
export const elementUnder = (
  _uiId: string,
  _shown: PictureElement[],
  _x: number,
  _y: number,
): PictureElement | null => null
