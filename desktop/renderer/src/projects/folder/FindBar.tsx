// Finds words in an open document: the window's own search sees only what is drawn of it.
import {
  closeSearchPanel,
  findNext,
  findPrevious,
  getSearchQuery,
  openSearchPanel,
  SearchQuery,
  setSearchQuery,
} from '@codemirror/search'
import type { EditorView } from '@codemirror/view'
import { ChevronDown, ChevronUp, X } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { Button } from '../../components/ui/button'
import { Input } from '../../components/ui/input'
import { modKey } from '../../lib/platform'
import { useStrings } from '../../words/useStrings'

/**
 * Drives CodeMirror's search with a bar of its own. The query lives twice: in `query` for the
 * field, where null means the bar is closed, and in the editor's state, where the search commands
 * read it.
 */
export function FindBar({ view }: { view: EditorView }) {
  const t = useStrings().docFind
  const [query, setQuery] = useState<string | null>(null)
  const [isFound, setFound] = useState(true)
  const field = useRef<HTMLInputElement>(null)

  // Listens on the window, so the keys work wherever the focus is, also while the bar is closed.
  useEffect(() => {
    function onKeyDown(event: KeyboardEvent) {
      const wish = wishOf(event)
      // Keys pressed within a dialog are not meant for the document behind it.
      if (!wish || document.activeElement?.closest('[role=dialog], [role=alertdialog]')) return
      event.preventDefault()
      // With a query at hand, the next and previous keys move on without opening the bar. With
      // none they open it, as there is nothing to look for yet.
      if (wish !== 'open' && getSearchQuery(view.state).valid) return setFound(wish(view))
      openSearchPanel(view)
      // Read after the panel has opened, since CodeMirror may take the query from the selected
      // text.
      setQuery(getSearchQuery(view.state).search)
      setFound(true)
      // Selects the words in a bar that is already open. On first opening the field does not exist
      // yet and selects itself when it gets the focus.
      field.current?.select()
    }
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [view])

  // Searches anew at each keystroke. If "ca" was found at 10 to 12, typing "cat" puts the cursor
  // back to 10, so the match at 10 to 13 is found; from 12 it would be passed over. `literal`
  // keeps a typed backslash and n from meaning a line break.
  function look(search: string) {
    setQuery(search)
    view.dispatch({
      // From the start of what was found, which may still fit.
      selection: { anchor: view.state.selection.main.from },
      effects: setSearchQuery.of(new SearchQuery({ search, literal: true })),
    })
    // An empty field has not failed to find anything.
    setFound(search === '' || findNext(view))
  }
  function close() {
    closeSearchPanel(view)
    setQuery(null)
    view.focus()
  }

  if (query === null) return null
  const step = (uiId: string, label: string, icon: ReactNode, onClick: () => void) => (
    <Button
      variant="ghost"
      size="icon-xs"
      data-ui-id={`project-doc-find-${uiId}`}
      aria-label={label}
      title={label}
      onClick={onClick}
    >
      {icon}
    </Button>
  )
  return (
    <search className="absolute top-2 right-4 z-10 flex items-center gap-0.5 rounded-lg border bg-popover p-1 shadow-panel">
      <Input
        ref={field}
        autoFocus
        data-ui-id="project-doc-find"
        aria-label={t.label}
        placeholder={t.label}
        aria-invalid={!isFound}
        value={query}
        onFocus={({ currentTarget }) => currentTarget.select()}
        onChange={({ currentTarget }) => look(currentTarget.value)}
        onKeyDown={event => {
          // Enter and Escape belong to the input method while a word is being composed.
          if (event.nativeEvent.isComposing) return
          if (event.key === 'Escape') close()
          else if (event.key === 'Enter') setFound((event.shiftKey ? findPrevious : findNext)(view))
        }}
        className="h-7 w-48 px-2"
      />
      <span role="status" className="px-1 text-muted-foreground text-xs empty:hidden">
        {isFound ? '' : t.none}
      </span>
      {step('previous', t.previous, <ChevronUp />, () => setFound(findPrevious(view)))}
      {step('next', t.next, <ChevronDown />, () => setFound(findNext(view)))}
      {step('close', t.close, <X />, close)}
    </search>
  )
}

/** The keys of every browser's search. */
function wishOf(event: KeyboardEvent): 'open' | typeof findNext | null {
  // With Shift or Caps Lock the letter arrives as a capital.
  const key = event.key.toLowerCase()
  if (key === 'f3' || (key === 'g' && modKey(event))) return event.shiftKey ? findPrevious : findNext
  return key === 'f' && modKey(event) && !event.shiftKey && !event.altKey ? 'open' : null
}
