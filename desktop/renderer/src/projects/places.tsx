// What the project screens show that is built in files of its own. A line here stands in for a piece until that
// exists and then gives way to it; nothing else in the screens changes:
//   export { SearchingArt } from './SearchingArt'
import type { FoundElements, PictureElement, Project } from '../../../bridge/contract'
import { ryAddress } from '../bridge'
import type { FilmPane } from '../player/FilmPlayer'
import type { Work } from '../tasks/estimate'
import type { Strings } from '../words/tables'
import { useStrings } from '../words/useStrings'
import { mediaUrl } from './marks'
import type { ProjectLocal } from './store'

// Waiting art
export type Course = keyof Strings['kitchen']['courses']
export const FIND: Course[] = ['open', 'slice', 'carry', 'taste']
export const MAKE: Course[] = ['frames', 'speech', 'table', 'look', 'write', 'refine', 'check', 'serve']
export const FIND_PICTURE: Course[] = ['picOpen', 'carry', 'picTaste', 'picCut', 'picEdge', 'serve']
export const findCourse = (_local: ProjectLocal): Course => 'open'
export const findPictureCourse = (_local: ProjectLocal): Course => 'picOpen'
export const extractCourse = (_step: string | undefined): Course => 'frames'
export const addCourse = (_step: string | undefined): Course => 'finish'
export const Whisper = ({ course }: { course: Course; title?: string; className?: string }) => (
  <p data-ui-id="kitchen-words">{useStrings().kitchen.courses[course]}</p>
)
export const Recipe = ({ at, note }: { courses: Course[]; at: Course | null; note?: string }) => (
  <div data-ui-id="kitchen" className="flex gap-2">
    {at && <Whisper course={at} />}
    <span className="text-muted-foreground tabular-nums">{note}</span>
  </div>
)
export const SearchingArt = (_props: { sources: string[]; p: number }) => null
export const ExtractingArt = (_props: { sources: string[]; p: number; active: boolean }) => null

// Results
type ResultScreen = (props: { project: Project; work: Work | null }) => React.ReactNode
export const GetResult: ResultScreen = () => null
export const AddResult = (_props: { project: Project }) => null

// Effect making
/** Waits for the project's next result and then asks for an effect of each of its styles. */
export const makeAfterExport = (_id: string) => {}
/** Ends that wait, and a pass that still asks for effects. */
export const dropAfterExport = (_id: string) => {}
export const useLocalMake = (): boolean | null => null

// Pictures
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
