// A document's text to write in, below the video that it shows.
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { VideoPlayer } from '../../player/VideoPlayer'
import { ryAddress } from '../../state/bridge'
import { mediaUrl } from '../../state/projectMedia'
import { useStrings } from '../../words/useStrings'
import { FindBar } from './FindBar'
import { createTextField, type TextField } from './textField'

/** A picture link into the folder that holds the project's video. */
const EMBEDS_VIDEO = /!\[[^\]]*\]\((?:\.\/)?source\/[^)]+\)/

/**
 * The owner holds the text: it comes in as body, and each edit is handed back through
 * onBodyChange.
 */
export type MarkdownEditorProps = {
  title: string
  instance: string
  body: string
  /**
   * The id of the video to play, or null for none. Even with an id, the player shows only while
   * the text has a picture link into source/.
   */
  video: string | null
  /** Without it the text can only be read. */
  onBodyChange?: (text: string) => void
  onBodyBlur: () => void
  children: ReactNode
}

/**
 * The editor lives outside React's rendering. It is made in an effect inside the place element,
 * and later texts are pushed into it.
 */
export function MarkdownEditor(props: MarkdownEditorProps) {
  const { title, instance, body, video, children } = props
  const isReadOnly = !props.onBodyChange
  const { docPlaceholder, docFind } = useStrings()
  const place = useRef<HTMLDivElement>(null)
  // State rather than a ref, because the find bar and the video can be drawn only in a rendering
  // after the editor exists.
  const [field, setField] = useState<TextField | null>(null)
  const newest = useRef(props)
  // Stands before the effect that creates the editor, since effects run in order and that one
  // reads the newest body.
  useLayoutEffect(() => {
    newest.current = props
  })

  // Body is left out of the dependencies on purpose: a new editor loses caret and undo history, so
  // typing must not cause one.
  useLayoutEffect(() => {
    const created = createTextField({
      parent: place.current!,
      text: newest.current.body,
      attributes: { 'data-ui-id': 'project-doc-text', 'aria-label': title },
      placeholder: docPlaceholder,
      announced: docFind.announced,
      isReadOnly,
      // Both handlers are looked up at the time of the call, as the editor outlives many
      // renderings.
      onChange: text => newest.current.onBodyChange?.(text),
      onBlur: () => newest.current.onBodyBlur(),
    })
    setField(created)
    created.view.focus()
    return () => created.view.destroy()
  }, [title, docPlaceholder, docFind, isReadOnly])
  useLayoutEffect(() => field?.show(body), [field, body])

  return (
    <div data-ui-id="project-doc" data-ai-instance={instance} className="flex min-h-0 flex-1 flex-col">
      {children}
      <div ref={place} className="relative flex min-h-0 flex-1 flex-col leading-6">
        {field && <FindBar view={field.view} />}
      </div>
      {field && video && EMBEDS_VIDEO.test(body) && createPortal(<DocVideo id={video} />, field.above)}
    </div>
  )
}

/** The transport below the picture. */
const CONTROLS_PX = 64

/**
 * Height follows from width and ratio, plus the controls. Until the player reports a ratio, 9/16
 * gives 240 px by 427 + 64 = 491 px; a 16/9 video gives 480 px by 270 + 64 = 334 px.
 */
function DocVideo({ id }: { id: string }) {
  const [ratio, setRatio] = useState(9 / 16)
  const widthPx = ratio >= 1 ? 480 : 240
  return (
    <div className="mx-auto w-full max-w-[720px] px-6 pt-5">
      <div
        className="max-w-full"
        style={{ width: widthPx, height: Math.round(widthPx / ratio) + CONTROLS_PX }}
      >
        <VideoPlayer
          src={ryAddress(mediaUrl(id))}
          uiId="project-doc-video"
          onRatio={setRatio}
          className="h-full"
        />
      </div>
    </div>
  )
}
