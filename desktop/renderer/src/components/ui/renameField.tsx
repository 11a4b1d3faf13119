import { useRef } from 'react'
import { Input } from './input'
import { returnKeyboard } from './keyboardPlace'

/** A name that is typed in its own place. It ends once, with the text or with null when the member gave it up. */
export function RenameField(props: {
  text: string
  label: string
  uiId: string
  onDone: (text: string | null) => void
  className?: string
}) {
  const { text, label, uiId, onDone, className } = props
  const done = useRef(false)
  // Leaving the field after Enter, or because Escape removed it, means nothing more.
  const end = (result: string | null) => {
    if (done.current) return
    done.current = true
    onDone(result)
  }
  return (
    <Input
      autoFocus
      defaultValue={text}
      maxLength={120}
      spellCheck={false}
      aria-label={label}
      data-ui-id={uiId}
      data-keyboard-passing
      onFocus={event => event.currentTarget.select()}
      onBlur={event => end(event.currentTarget.value)}
      onKeyDown={event => {
        // Enter also ends the choice of a Chinese word.
        if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
        event.preventDefault()
        end(event.key === 'Enter' ? event.currentTarget.value : null)
        setTimeout(returnKeyboard) // the field has gone by then
      }}
      className={className}
    />
  )
}
