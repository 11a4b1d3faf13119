/*
 * Finds a folder by the id in its record file. The likely folder is read first, and the parent is
 * listed only if that one does not match. A record that cannot be read is no match, and a failed
 * listing gives null, whereas `jsonIn` throws on text without a record.
 */
import { recordIn } from '../../../shared/effectRecords'
import { asString, type JsonRecord } from '../../../shared/narrow'
import type { Hand } from '../runs'

/** The folder below `parent` whose record carries the id, wherever its owner moved or renamed it. */
export async function findFolder(
  hand: Hand,
  { parent, record, id, likely }: { parent: string; record: string; id: string; likely?: string },
): Promise<string | null> {
  const isIt = async (folder: string) => {
    const { ok, text } = await hand.tryTool('read_file', { path: `${folder}/${record}` })
    return ok && recordIn(text)?.id === id
  }
  if (likely && (await isIt(likely))) return likely
  const { ok, text } = await hand.tryTool('list_files', { path: parent, recursive: true })
  if (!ok) return null
  // A line such as `a/b/project.json 512` gives `a/b`; lines about other files give nothing.
  const folders = text
    .split('\n')
    .map(line => /^(.*)\/([^/]+) \d+$/.exec(line))
    .flatMap(match => (match?.[2] === record ? [asString(match[1])] : []))
  for (const folder of folders) if (folder !== likely && (await isIt(folder))) return folder
  return null
}

export const jsonIn = (text: string): JsonRecord => {
  const record = recordIn(text)
  if (!record) throw new Error('not a record')
  return record
}
