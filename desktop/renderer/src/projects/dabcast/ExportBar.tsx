// Hands the video with everything drawn on it to the export queue, and tells how that goes.

import { ChevronDown, LoaderCircle } from 'lucide-react'
import { useState } from 'react'
import type { AddHubResult } from '../../../../../shared/server/finder'
import type { Project } from '../../../../../shared/server/projects'
import { openOutside } from '../../components/openOutside'
import { Ring } from '../../components/progress'
import { Button } from '../../components/ui/button'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../components/ui/dropdownMenu'
import { downloadEffect } from '../../gallery/store'
import { type PackCues, readPack } from '../../gallery/usePacks'
import { percent } from '../../lib/percent'
import { isWindows } from '../../lib/platform'
import { bridge } from '../../state/bridge'
import { exportErrorText } from '../../tasks/errorWords'
import { taskShare } from '../../tasks/estimate'
import { useActiveExport, useLastExport } from '../../tasks/exports'
import { useStrings } from '../../words/useStrings'
import { type DrawnLines, exportCues, type RowsOf } from './drawnLines'

/**
 * Both hooks below get this list, so the running export and the last one are looked for among the
 * same kinds. It stands outside the component so that each render passes the same array.
 */
const PROJECT_EXPORT = ['project-mp4', 'project-fcp'] as const

/**
 * An export goes through two phases here: `run` first gathers the effects and hands the cues over,
 * then the queue's own task takes on. The bar shows progress and no menu during both. Afterwards
 * the menu is back, with a note on how the last attempt ended.
 */
export function ExportBar(props: {
  project: Project
  result: AddHubResult
  drawn: DrawnLines
  packs: ReadonlyMap<string, PackCues>
  installed: ReadonlyMap<string, unknown>
  isHere: boolean
  rowsOf: RowsOf
}) {
  const { project, result, drawn, packs, installed, isHere, rowsOf } = props
  const t = useStrings()
  const active = useActiveExport(project.id, PROJECT_EXPORT)
  const last = useLastExport(project.id, PROJECT_EXPORT)
  // Covers the time from the choice in the menu until exportVideo has answered, when there may be
  // no task to follow yet.
  const [isPreparing, setPreparing] = useState(false)
  // The error code of an attempt that did not get into the queue. Such an attempt leaves no task
  // behind that could tell of it, so it is kept here.
  const [refused, setRefused] = useState<string | null>(null)

  /** Every effect that the film needs, or null when one cannot be had. */
  async function wholePacks() {
    // A copy, because packs are added below and the map in the props belongs to the parent. What
    // is already loaded there is not read again.
    const ready = new Map(packs)
    for (const pack of drawn.usedPacks) {
      if (ready.has(pack)) continue
      // A pack has to be downloaded before it can be read. Packs are taken one after another, each
      // awaited before the next.
      if (!installed.has(pack)) await downloadEffect(pack)
      const read = await readPack(pack)
      // A single unreadable pack gives up the whole export, even if others were read before it:
      // the film is not made with an effect left out.
      if (!read) return null
      ready.set(pack, read)
    }
    return ready
  }
  async function run(kind: 'mp4' | 'fcp') {
    // A second choice does nothing while one is being prepared or exported.
    if (isPreparing || active) return
    // The note of an earlier refusal must go first, since it would otherwise outrank the outcome
    // of this attempt.
    setRefused(null)
    setPreparing(true)
    try {
      // A download or read that throws becomes null as well, so both ways of failing end in the
      // same 'effect-missing'.
      const ready = await wholePacks().catch(() => null)
      // Returning from inside the `try` still runs `finally`, so the menu comes back after a
      // refusal too.
      if (!ready) return setRefused('effect-missing')
      // Only 'zh' is passed on as it is; every other language of the result is exported as 'en'.
      const language = result.language === 'zh' ? 'zh' : 'en'
      const cues = exportCues(result.lines, drawn, ready, rowsOf)
      const answer = await bridge().exportVideo(project.id, kind, cues, language, project.name)
      // A refusal by the queue is an answer, not an exception, so it has to be looked at here.
      if (!answer.ok) setRefused(answer.error)
    } finally {
      setPreparing(false)
    }
  }

  if (isPreparing || active) {
    // Before there is a task the share is 0, and a spinner stands in for the ring. The ring
    // appears only in the state 'running'; a queued task keeps the spinner and has its own words.
    // Stopping needs the task's id, so that button waits for `active`.
    const share = active ? taskShare(active) : 0
    return (
      <div data-ui-id="export-bar" className="flex min-h-8 items-center gap-2">
        {active?.state === 'running' ? <Ring p={share} /> : <LoaderCircle className="size-4 animate-spin" />}
        <span className="min-w-0 flex-1 truncate tabular-nums">
          {active?.state === 'queued' ? t.exports.queued : t.exporting(percent(share))}
        </span>
        {active && (
          <Button
            size="sm"
            variant="outline"
            data-ui-id="export-stop"
            onClick={() => void bridge().exportCancel(active.id)}
          >
            {t.cancel}
          </Button>
        )}
      </div>
    )
  }
  // A refusal wins over the last export, which is older. Otherwise a failed export counts, and one
  // without an error text still gives a string, not null: the checks below compare with null so
  // that its note is shown too.
  const failure = refused ?? (last?.state === 'failed' ? (last.error ?? '') : null)
  // Set only when nothing failed. After a finished export, a refused second attempt therefore
  // hides the button that shows the first file.
  const path = failure === null && last?.state === 'done' ? last.path : null
  return (
    <div data-ui-id="export-bar" className="flex min-h-8 flex-wrap items-center justify-end gap-2">
      {(path || failure !== null) && (
        <span
          data-ui-id="export-note"
          role="status"
          className={`min-w-0 flex-1 basis-28 text-xs ${path ? 'text-muted-foreground' : 'text-failure'}`}
        >
          {path ? t.exported : `${t.exportFailed}${exportErrorText(t, failure)}`}
        </span>
      )}
      <span className="flex gap-2">
        {path && (
          <Button
            size="sm"
            variant="outline"
            data-ui-id="export-show"
            onClick={() => void openOutside(bridge().showFile(path))}
          >
            {t.showInFinder}
          </Button>
        )}
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button size="sm" variant="brand" data-ui-id="export-menu" disabled={!isHere}>
              {t.exportMenu}
              <ChevronDown />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <DropdownMenuItem data-ui-id="export-mp4" onSelect={() => void run('mp4')}>
              {t.exportMp4}
            </DropdownMenuItem>
            {!isWindows && (
              <DropdownMenuItem data-ui-id="export-fcp" onSelect={() => void run('fcp')}>
                {t.exportFcp}
              </DropdownMenuItem>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
      </span>
    </div>
  )
}
