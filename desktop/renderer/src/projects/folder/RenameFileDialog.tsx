/*
 * Asks for a new name for a file, in a dialog that is open for as long as it is mounted. Enter and
 * the save button take the same path: the trimmed name goes to the owner if it is a real change,
 * and then the dialog asks to be closed. The owner has to stop rendering it on onClose.
 */
import { type FocusEvent, useRef, useState } from 'react'
import { Button } from '../../components/ui/button'
import { Dialog, DialogContent, DialogTitle } from '../../components/ui/dialog'
import { Input } from '../../components/ui/input'
import { useStrings } from '../../words/useStrings'
import { filled } from './folderWords'

export function RenameFileDialog(props: {
  name: string
  onClose: () => void
  onSubmit: (name: string) => void
}) {
  const { name, onClose, onSubmit } = props
  const t = useStrings().folder
  const [text, setText] = useState(name)
  const field = useRef<HTMLInputElement>(null)
  const title = filled(t.renameTitle, { name })
  // An empty or unchanged name is not an error: the dialog just closes. “ a.md ” is handed on as
  // “a.md”.
  function submit() {
    const next = text.trim()
    if (next && next !== name) onSubmit(next)
    onClose()
  }
  /** The ending mostly stays. */
  const selectStem = ({ currentTarget }: FocusEvent<HTMLInputElement>) => {
    // “notes.md” has its dot at 5, so “notes” is selected. A dot at 0, as in “.env”, or none at
    // all selects the whole name.
    const dot = name.lastIndexOf('.')
    currentTarget.setSelectionRange(0, dot > 0 ? dot : name.length)
  }
  return (
    <Dialog open onOpenChange={open => !open && onClose()}>
      <DialogContent
        data-ai-location="folderFilesRename"
        onOpenAutoFocus={event => {
          event.preventDefault() // the dialog by itself would select the ending too
          // Focusing the field runs selectStem, which makes the selection.
          field.current!.focus()
        }}
      >
        <DialogTitle className="wrap-anywhere pr-8">{title}</DialogTitle>
        <Input
          ref={field}
          data-ui-id="folder-files-rename-input"
          aria-label={title}
          value={text}
          onFocus={selectStem}
          onChange={({ currentTarget }) => setText(currentTarget.value)}
          onKeyDown={event => {
            // This Enter may only choose a word of an input method.
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
            event.preventDefault()
            submit()
          }}
        />
        <div className="flex justify-end gap-2">
          <Button variant="ghost" onClick={onClose}>
            {t.cancel}
          </Button>
          <Button variant="brand" data-ui-id="folder-files-rename-save" onClick={submit}>
            {t.save}
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  )
}
