// The project's folder, as it is on this computer.
import { useEffect, useMemo, useState } from 'react'
import { toast } from 'sonner'
import type { Project } from '../../../../../shared/server/projects'
import type { FolderListing } from '../../../../bridge/projectFiles'
import { bridge } from '../../state/bridge'
import { projectItem, useProjectLocal } from '../../state/projects'
import { useStrings } from '../../words/useStrings'
import { useProjectStrings } from '../list/runFailure'
import { FolderFiles } from './FolderFiles'
import { ContentState } from './fileStates'
import { entriesOf } from './folderEntries'

/** The core takes no more files with one call. */
const MOST_AT_ONCE = 200

/**
 * The key makes a new component for another project, so no listing or failure of the previous one
 * is carried over.
 */
export const ProjectDoc = ({ project }: { project: Project }) => (
  <ProjectFolder key={project.id} project={project} />
)

/**
 * Shows the state of the listing, and turns each wish of the file browser into a call over the
 * bridge. When a later read fails, the browser is hidden but stays mounted, so that what it holds
 * is still there after the next good read.
 */
function ProjectFolder({ project }: { project: Project }) {
  const { id } = project
  const { folder, folderFailed } = useStrings()
  const t = useProjectStrings(project)
  const { dir, here } = useProjectLocal(id)
  const { listing, hasFailed, read } = useListing(id)
  const entries = useMemo(() => entriesOf(id, listing?.entries ?? []), [id, listing])

  /** The listing may have changed however the work on it ended. */
  async function change(work: () => Promise<string | null>) {
    // Null stands for success; a string is the message to show. The new read starts only after the
    // work has ended, so that it finds the result.
    const problem = await work()
    if (problem) toast.error(problem)
    read()
  }

  return (
    <section
      data-ui-id="project-files"
      {...projectItem(project, dir)}
      className="motion-fade flex min-h-0 flex-1 flex-col"
    >
      {listing === undefined && !hasFailed && (
        <p role="status" className="flex flex-1 items-center justify-center text-muted-foreground">
          {folder.loading}
        </p>
      )}
      {listing === null && (
        <p className="flex flex-1 items-center justify-center text-muted-foreground">{t.notHere}</p>
      )}
      {hasFailed && <ContentState className="m-3 flex-1" title={folder.failed} />}
      {listing && (
        <FolderFiles
          dir={id}
          name={listing.name}
          entries={entries}
          current={listing.doc}
          ownFiles={listing.locked}
          location="project-files"
          root={dir ?? null}
          video={here ? id : null}
          className={hasFailed ? 'hidden' : 'min-h-0 flex-1'}
          onSaveDoc={async (path, text) => {
            // A rejected call counts as not saved. Besides the toast it throws, so that the caller
            // learns that its text has not been stored.
            const saved = await bridge()
              .saveProjectFile(id, path, text)
              .catch(() => false)
            if (saved) return
            toast.error(folderFailed.save)
            throw new Error(folderFailed.save)
          }}
          onAddFiles={(files, into) =>
            change(async () => {
              // The parts go one after the other, and what each answers as failed is gathered for
              // a single message. With 450 files the calls take 200, 200 and 50.
              const failed: string[] = []
              for (let first = 0; first < files.length; first += MOST_AT_ONCE)
                failed.push(
                  ...(await bridge().addProjectFiles(id, into, files.slice(first, first + MOST_AT_ONCE))),
                )
              return failed.length > 0 ? folderFailed.add(failed.join('、')) : null
            })
          }
          onDuplicateFile={(path, name) =>
            change(async () =>
              (await bridge().duplicateProjectFile(id, path, name)) ? null : folderFailed.duplicate,
            )
          }
          onRenameFile={(path, name) =>
            change(async () => {
              // A name already in use gets its own message; any answer other than ok and taken
              // counts as a general failure.
              const answer = await bridge().renameProjectFile(id, path, name)
              if (answer === 'ok') return null
              return answer === 'taken' ? folderFailed.taken : folderFailed.rename
            })
          }
          onDeleteFile={path =>
            change(async () => ((await bridge().trashProjectFile(id, path)) ? null : folderFailed.trash))
          }
        />
      )}
    </section>
  )
}

/** Undefined until the first answer; null without a folder on this computer. */
function useListing(id: string) {
  // A failed read leaves the last listing in place and only raises the flag, which the next good
  // answer lowers.
  const [listing, setListing] = useState<FolderListing | null>()
  const [hasFailed, setFailed] = useState(false)
  // Only the change of this number counts: it runs the reading effect again.
  const [reads, setReads] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: every request to read reads again
  useEffect(() => {
    // Belongs to one read. When a newer one starts or the component goes, the cleanup lowers it,
    // so a late answer can't overwrite a newer listing.
    let live = true
    bridge()
      .projectFiles(id)
      .then(next => {
        if (!live) return
        setListing(next)
        setFailed(false)
      })
      .catch(() => live && setFailed(true))
    return () => {
      live = false
    }
  }, [id, reads])
  // Subscribes once. The count is raised from its current value, so the handler needs nothing from
  // later renderings, and the functions returned by the bridge end both subscriptions.
  useEffect(() => {
    const readAgain = () => setReads(count => count + 1)
    const stops = [bridge().onProjectFilesChanged(readAgain), bridge().onProjectsChanged(readAgain)]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
  return { listing, hasFailed, read: () => setReads(count => count + 1) }
}
