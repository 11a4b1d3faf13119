// Where effects are added to a video: the video itself, and the button that starts the run.
import { Captions, TriangleAlert } from 'lucide-react'
import type { Project } from '../../../../../shared/server/projects'
import { AiPicker } from '../../ai/AiPicker'
import { useChatAi } from '../../ai/chatAi'
import { addCourse } from '../../art/courses'
import { Whisper } from '../../art/Recipe'
import { SearchingArt } from '../../art/SearchingArt'
import { ProgressRow } from '../../components/progress'
import { Button } from '../../components/ui/button'
import { useBalance } from '../../credits/credits'
import { system } from '../../lib/platform'
import { VideoPlayer } from '../../player/VideoPlayer'
import { mediaUrl, posterUrl, STRIP_FRAMES, stripUrl } from '../../state/projectMedia'
import { useProjectLocal } from '../../state/projects'
import type { Work } from '../../tasks/estimate'
import { useStrings } from '../../words/useStrings'
import { runProject } from '../list/finderCalls'
import { useRunFailure } from '../list/runFailure'
import { runWithSubtitles } from '../list/runWithSubtitles'
import { useStopWork } from '../list/stopWork'

/** The credits that a run needs. */
const PRICE = 5

/**
 * `work` alone decides what is shown: while it is null the lower part offers RunButton; once it is
 * set, Working takes that place and the searching art is laid over the video with the same share
 * `p`. Without the video on this computer the player gives way to a warning, yet Working still
 * appears if there is work.
 */
export function DabcastStart({ project, work }: { project: Project; work: Work | null }) {
  const t = useStrings()
  const { id } = project
  // Until the local state has a value for `here`, the video counts as absent: the warning stands
  // in for the player, and RunButton keeps both of its buttons disabled.
  const { here = false, size, bytes } = useProjectLocal(id)
  // One picture address for each index from 0 to STRIP_FRAMES - 1. Only the art over the video
  // uses them, so they matter only while there is work and the video is here.
  const strip = Array.from({ length: STRIP_FRAMES }, (_, index) => stripUrl(id, bytes, index))
  return (
    <div data-ui-id="project-start" className="flex min-h-0 flex-1 flex-col gap-4 p-4">
      <div className="min-h-40 flex-1">
        {here ? (
          <VideoPlayer
            key={id}
            src={mediaUrl(id)}
            poster={posterUrl(id, bytes)}
            size={size}
            uiId="project-video"
            overlay={work && <SearchingArt sources={strip} p={work.p} />}
          />
        ) : (
          <p className="flex h-full items-center justify-center gap-2 text-muted-foreground">
            <TriangleAlert className="size-4 text-warning" />
            {t.notHere}
          </p>
        )}
      </div>
      <div className="mx-auto w-full max-w-md">
        {work ? <Working project={project} work={work} /> : <RunButton project={project} here={here} />}
      </div>
    </div>
  )
}

/**
 * The bar's share comes from `work`, handed down by the parent, but the step comes from the
 * project's local state and picks the course for Whisper. The stop button of the row calls what
 * useStopWork returns for this project.
 */
function Working({ project, work }: { project: Project; work: Work }) {
  const t = useStrings()
  const { step } = useProjectLocal(project.id)
  const stop = useStopWork(project)
  return (
    <>
      <Whisper course={addCourse(step)} />
      <ProgressRow label={t.addRunning} p={work.p} onStop={stop} />
    </>
  )
}

/**
 * Both buttons start a run with the AI picked here, one plainly and one through runWithSubtitles,
 * and both obey the same condition. After a failure the first one is only worded as a retry: it
 * makes the same call as before.
 */
function RunButton({ project, here }: { project: Project; here: boolean }) {
  const t = useStrings()
  const { choices, ai, setAi } = useChatAi('add')
  const failure = useRunFailure(project)
  // The local state's own failure code, beside the worded `failure` above. It is compared with
  // 'no-speech' to add a hint about languages, which has other words on Linux.
  const { failure: notHeard } = useProjectLocal(project.id)
  const balance = useBalance()
  // A balance of null is not yet known and does not count as short, so the buttons stay usable.
  // With a price of 5, a balance of 4 is short and 5 is enough. The note about it is left out when
  // the failure above already says the same.
  const short = balance !== null && balance < PRICE
  return (
    <div className="flex flex-col items-center gap-3 text-center">
      {failure && (
        <p data-ui-id="run-failure" className="text-failure">
          {failure}
        </p>
      )}
      {notHeard === 'no-speech' && (
        <p data-ui-id="run-languages" className="text-muted-foreground">
          {system === 'linux' ? t.srt.onlyEnglish : t.srt.otherLanguages}
        </p>
      )}
      <AiPicker choices={choices} ai={ai} onChange={setAi} uiId="run-ai-add" />
      <Button
        variant="brand"
        size="lg"
        data-ui-id="run-add"
        disabled={!here || short}
        onClick={() => void runProject(project.id, undefined, ai)}
      >
        {failure ? t.retry : t.run.add}
      </Button>
      <Button
        variant="ghost"
        size="sm"
        data-ui-id="run-subtitles"
        disabled={!here || short}
        onClick={() => void runWithSubtitles(project.id, ai, t)}
      >
        <Captions />
        {t.srt.use}
      </Button>
      {short && failure !== t.failures.credits && (
        <p data-ui-id="run-short" className="text-muted-foreground">
          {t.short}
        </p>
      )}
    </div>
  )
}
