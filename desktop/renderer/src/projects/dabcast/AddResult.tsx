// A video with its spoken lines and the effect that was chosen for each. It stands here until effects can be drawn
// over the video and changed.
import { useEffect, useMemo, useState } from 'react'
import type { Project } from '../../../../bridge/projects'
import type { ResultLine } from '../../../../bridge/videoResult'
import { metaOf, styleOf, useLibrary } from '../../effects/styleLibrary'
import { clockTenths } from '../../lib/times'
import type { FilmClock } from '../../player/clock'
import { VideoPlayer } from '../../player/VideoPlayer'
import { mediaUrl, posterUrl } from '../../state/projectMedia'
import { useProjectLocal } from '../../state/projects'
import { useStrings } from '../../words/useStrings'
import { knownResult, readResult } from '../result/readResult'
import { StageAndPanel } from '../stage/StageAndPanel'

type AddHubResult = {
  lines: ResultLine[]
  regular: string | null
  flowers: Record<string, { element: string } | undefined>
}
type Shown = { result: AddHubResult | null; choices: unknown }

export function AddResult({ project }: { project: Project }) {
  const { id } = project
  const t = useStrings()
  const { here = false, size } = useProjectLocal(id)
  const [clock, setClock] = useState<FilmClock | null>(null)
  const [answer, setAnswer] = useState<Shown | null>(() => knownResult<AddHubResult>(project))
  // biome-ignore lint/correctness/useExhaustiveDependencies: a project without news is not read again
  useEffect(() => readResult<AddHubResult>(project, setAnswer), [id, project.updatedAt])
  const library = useLibrary()
  const rows = useMemo(() => {
    const { result, choices } = answer ?? {}
    if (!result) return []
    const { lines = {} } = (choices ?? {}) as { lines?: Record<string, string | null> }
    return result.lines.map(line => {
      const element = styleOf(result, { lines }, line.id) ?? result.regular
      return { line, effect: element && library ? metaOf(library, element)?.title : undefined }
    })
  }, [answer, library])

  return (
    <div data-ui-id="add-result" className="flex min-h-0 flex-1">
      <StageAndPanel
        stage={
          <div className="h-[58vh] @min-[520px]:h-full">
            {here ? (
              <VideoPlayer
                src={mediaUrl(id)}
                poster={posterUrl(id)}
                size={size}
                uiId="project-video"
                clockRef={setClock}
              />
            ) : (
              <p className="flex h-full items-center justify-center text-muted-foreground">{t.notHere}</p>
            )}
          </div>
        }
        panel={
          <div className="px-2.5 py-4">
            <h2 className="px-1.5 pb-2 font-medium text-muted-foreground text-xs">{t.fx.allText}</h2>
            {rows.map(({ line, effect }) => (
              <button
                key={line.id}
                type="button"
                data-ui-id={`text-${line.id}`}
                onClick={() => clock?.playRange(line.start, line.end)}
                className={
                  'flex w-full items-baseline gap-2 rounded-md px-1.5 py-1.5 text-left outline-none hover:bg-foreground/4 ' +
                  '[contain-intrinsic-height:48px] [content-visibility:auto] focus-visible:ring-[3px] focus-visible:ring-ring/50'
                }
              >
                <span className="min-w-0 flex-1">
                  <span className="wrap-anywhere block">{line.text}</span>
                  <span className="block truncate text-muted-foreground text-xs">{effect}</span>
                </span>
                <span className="text-muted-foreground text-xs tabular-nums">{clockTenths(line.start)}</span>
              </button>
            ))}
          </div>
        }
      />
    </div>
  )
}
