// The first text of a project's document. It waits here until the effects that it lists are there.
import type { FoundSegment } from '../../../../../shared/server/finder'
import type { Project } from '../../../../../shared/server/projects'
import { clockTenths } from '../../lib/times'
import { bridge } from '../../state/bridge'
import { KEPT, keptById } from '../../state/kept'
import { isPicture } from '../../state/projects'
import type { Strings } from '../../words/tables'

// Kept: the page may be loaded anew before the effects are there.
const waiting = keptById(KEPT.firstDocs)
export const keepFirstDoc = (id: string, text: string) => waiting.write(id, text)
export const dropFirstDoc = (id: string) => waiting.drop(id)

/** Never touches a document in which something is written. */
export async function writeFirstDoc(id: string) {
  const text = waiting.read(id)
  if (typeof text !== 'string') return
  waiting.drop(id)
  const written = await bridge().projectDoc(id)
  if (written !== null && written.trim() === '') await bridge().saveProjectDoc(id, text)
}

export function firstDocText(
  { name, fileName }: Pick<Project, 'name' | 'fileName'>,
  segments: Pick<FoundSegment, 'title' | 'spans'>[],
  { docVideo, docEffects }: Pick<Strings['seg'], 'docVideo' | 'docEffects'>,
): string {
  const file = inLink(fileName ?? `${name}.mp4`)
  const times = ({ spans }: (typeof segments)[number]) =>
    isPicture({ fileName })
      ? ''
      : ` · ${spans.map(({ from, to }) => `${clockTenths(from)}–${clockTenths(to)}`).join(', ')}`
  return [
    `# ${name}`,
    '',
    `![${docVideo}](source/${file})`,
    '',
    `## ${docEffects}`,
    '',
    ...segments.map(segment => `- ${segment.title}${times(segment)}`),
    '',
  ].join('\n')
}

/** Letters of every language stay readable; all else may mean something in a link or in Markdown. */
const inLink = (name: string) =>
  name.replace(/[^\p{L}\p{M}\p{N}._-]/gu, sign =>
    [...new TextEncoder().encode(sign)].map(byte => `%${byte.toString(16).toUpperCase()}`).join(''),
  )
