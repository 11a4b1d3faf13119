import { LoaderCircle } from 'lucide-react'
import type { ExportTask } from '../../../bridge/exports'
import { percentUnderWay } from '../lib/percent'
import { useStrings } from '../words/useStrings'

/** What stands on a button that starts an export: its words, or how far the export under way is. */
export function ExportLabel({ exporting, idle }: { exporting: ExportTask | null; idle: string }) {
  const { gallery, exports } = useStrings()
  if (!exporting) return idle
  if (exporting.state !== 'running') return exports.queued
  return (
    <>
      <LoaderCircle className="animate-spin" />
      {gallery.exporting(percentUnderWay(exporting.progress))}
    </>
  )
}
