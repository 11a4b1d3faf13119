// A text field that draws only the lines in view. The browser's own lays its whole text out anew at each letter, which
// takes longer than a frame from some thousand lines on.
import { history, historyKeymap, insertNewline, standardKeymap } from '@codemirror/commands'
import { search } from '@codemirror/search'
import { EditorState, type StateCommand, Transaction } from '@codemirror/state'
import { EditorView, keymap, placeholder } from '@codemirror/view'

export type TextField = {
  readonly view: EditorView
  /** Stands above the text and scrolls with it. */
  readonly above: HTMLElement
  /** Takes over a text from elsewhere. Nothing happens when it is the one that is there. */
  show(text: string): void
}

export function createTextField(options: {
  parent: HTMLElement
  text: string
  attributes: Record<string, string>
  placeholder: string
  /** What it tells screen readers, by the English words. */
  announced: Record<string, string>
  isReadOnly: boolean
  onChange: (text: string) => void
  onBlur: () => void
}): TextField {
  const { parent, attributes, onChange, onBlur } = options
  let text = options.text
  const view = new EditorView({
    parent,
    doc: text,
    extensions: [
      placeholder(options.placeholder),
      EditorState.phrases.of(options.announced),
      EditorState.readOnly.of(options.isReadOnly),
      history(),
      keymap.of([{ key: 'Enter', run: breakLine, shift: breakLine }, ...standardKeymap, ...historyKeymap]),
      search({
        literal: true,
        createPanel: () => ({ dom: document.createElement('div') }), // ours stands outside
        scrollToMatch: match => EditorView.scrollIntoView(match, { y: 'center' }),
      }),
      EditorView.lineWrapping,
      EditorView.contentAttributes.of(attributes),
      EditorView.domEventHandlers({
        copy: isNothingSelected,
        cut: isNothingSelected,
        // Else the text of a dropped file would come into this one.
        drop: ({ dataTransfer }) => dataTransfer !== null && dataTransfer.files.length > 0,
        blur: onBlur,
      }),
      EditorView.updateListener.of(({ docChanged, state }) => {
        if (!docChanged) return
        const next = state.doc.toString()
        if (next === text) return
        text = next
        onChange(text)
      }),
      look,
    ],
  })
  const above = document.createElement('div')
  above.style.width = '100%'
  view.scrollDOM.prepend(above)
  return {
    view,
    above,
    show(next) {
      if (next === text) return
      const changes = difference(text, next)
      text = next
      view.dispatch({ changes, annotations: Transaction.addToHistory.of(false) })
    },
  }
}

/** Unlike the editor's other commands, this one would also write into a text that can only be read. */
const breakLine: StateCommand = target => !target.state.readOnly && insertNewline(target)

/** Else the whole line would be taken. */
const isNothingSelected = (_event: Event, { state }: EditorView) => state.selection.main.empty

/** The one piece that differs, so that the caret and the place in the text stay where they are. */
function difference(old: string, next: string) {
  const shorter = Math.min(old.length, next.length)
  let from = 0
  while (from < shorter && old[from] === next[from]) from++
  let after = 0
  while (after < shorter - from && old[old.length - 1 - after] === next[next.length - 1 - after]) after++
  return { from, to: old.length - after, insert: next.slice(from, next.length - after) }
}

const look = EditorView.theme({
  '&': { flex: '1', minHeight: '0' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { flexDirection: 'column', font: 'inherit', lineHeight: 'inherit' },
  '.cm-content': {
    flex: '1 0 auto',
    alignSelf: 'center',
    width: '100%',
    maxWidth: '720px',
    minHeight: '240px',
    padding: '20px 24px',
    caretColor: 'currentColor',
  },
  '.cm-line': { padding: '0' },
  '.cm-placeholder': { color: 'var(--muted-foreground)' },
  '.cm-panels': { border: 'none' },
  '.cm-searchMatch': { backgroundColor: 'color-mix(in srgb, var(--warning) 30%, transparent)' },
  '.cm-searchMatch-selected': { backgroundColor: 'color-mix(in srgb, var(--selection) 45%, transparent)' },
})
