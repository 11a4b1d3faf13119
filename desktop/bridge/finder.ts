// The two steps that find the effects of a video, and what all finder runs share: progress and cancelling.

import type { JsonRecord } from '../../shared/narrow'
import type { AiPick } from '../../shared/server/aiChoices'
import type { ChosenSegment } from '../../shared/server/finder'
import type { NamesLanguage, ServerAnswer } from './account'
import { call, pushed } from './call'
import type { FoundElements, FoundSegments } from './found'

export type ProgressMessage = {
  id: string
  step: string
  progress: number
  count?: number
  every?: number
  from?: number
}

export const finderCalls = {
  findSegments:
    call<
      (
        id: string,
        from: number,
        to: number,
        names: NamesLanguage,
        ai?: AiPick | null,
      ) => ServerAnswer<JsonRecord | FoundSegments>
    >(),
  /** `subtitles`: SRT text whose lines the add hub takes instead of listening. */
  run: call<
    (
      id: string,
      names: NamesLanguage,
      ai?: AiPick | null,
      chosen?: ChosenSegment[],
      subtitles?: string | null,
    ) => ServerAnswer
  >(),
  segments: call<(id: string) => FoundSegments | FoundElements | null>(),
  clearSegments: call<(id: string) => void>(),
  /** The steps that run now, for a page that was loaded after they began. */
  runningSteps: call<() => ProgressMessage[]>(),
  cancel: call<(id: string) => void>(),
}

export const finderPushes = {
  progress: pushed<ProgressMessage>(),
  /** Comes before the answer to whoever began the step. `refusal` is that answer when the step failed. */
  stepEnded: pushed<{ id: string; refusal: ServerAnswer | null }>(),
}
