// What the project screens show that is built in files of its own. A line here stands in for a piece until that
// exists and then gives way to it; nothing else in the screens changes:
//   export { SearchingArt } from './SearchingArt'
import type { FoundElements, PictureElement, Project } from '../../../bridge/contract'
import { ryAddress } from '../bridge'
import type { FilmPane } from '../player/FilmPlayer'
import type { Work } from '../tasks/estimate'
import { mediaUrl } from './marks'

// Waiting art
export {
  addCourse,
  extractCourse,
  FIND,
  FIND_PICTURE,
  findCourse,
  findPictureCourse,
  MAKE,
} from '../art/courses'
export { ExtractingArt } from '../art/ExtractingArt'
export { Recipe, Whisper } from '../art/Recipe'
export { SearchingArt } from '../art/SearchingArt'

// Results
export { AddResult } from './AddResult'
export { GetResult } from './GetResult'
export const PictureResult = (_props: { project: Project; work: Work | null }) => null

// Effect making
export { dropAfterExport, makeAfterExport, useLocalMake } from './makeEffects'

// Pictures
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

// Chat
export const OfferIdeas = (_offer: { project: string; ideas: string[] }) => null
export type EraseOffer = { project: string; title: string; busy: boolean; run: () => void }
export const OfferErase = (_props: { offer: EraseOffer | null }) => null

// Tutorial
export const HowtoHeader = () => null
