import { ArrowDown } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { useChatView } from './ChatView'

/** A reader this near to the end goes on with it. */
const STICK_PX = 24

export function ChatScroller({ followKey, children }: { followKey?: string; children: ReactNode }) {
  const { words } = useChatView()
  const area = useRef<HTMLDivElement>(null)
  const column = useRef<HTMLDivElement>(null)
  const isFollowing = useRef(true)
  const lastTop = useRef(0)
  const [isAtEnd, setAtEnd] = useState(true)
  const toEnd = () => {
    area.current!.scrollTop = area.current!.scrollHeight
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new message always comes into sight
  useLayoutEffect(() => {
    isFollowing.current = true
    toEnd()
  }, [followKey])
  // It ends together with the elements: a column that closes still changes its size once.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it follows what grows for as long as it is shown
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => isFollowing.current && toEnd())
    observer.observe(column.current!)
    observer.observe(area.current!) // the composer below takes more room while it is written in
    return () => observer.disconnect()
  }, [])
  function onScroll() {
    const { scrollHeight, scrollTop, clientHeight } = area.current!
    // Only the reader goes up. The end may also have moved on before this was told of the way there.
    if (scrollHeight - scrollTop - clientHeight < STICK_PX) isFollowing.current = true
    else if (scrollTop < lastTop.current) isFollowing.current = false
    lastTop.current = scrollTop
    setAtEnd(isFollowing.current)
  }
  return (
    <div className="relative min-h-0 flex-1">
      <div ref={area} onScroll={onScroll} className="h-full overflow-y-auto px-4 py-4">
        <div ref={column} className="mx-auto flex w-full max-w-3xl flex-col gap-6">
          {children}
        </div>
      </div>
      {!isAtEnd && (
        <button
          type="button"
          data-ui-id="chat-to-bottom"
          aria-label={words.toBottom}
          title={words.toBottom}
          onClick={() => area.current!.scrollTo({ top: area.current!.scrollHeight, behavior: 'smooth' })}
          className="absolute right-3 bottom-3 flex size-7 items-center justify-center rounded-full border bg-card text-muted-foreground shadow-sm outline-none hover:text-foreground focus-visible:ring-[3px] focus-visible:ring-ring/50"
        >
          <ArrowDown className="size-4" />
        </button>
      )}
    </div>
  )
}
