// A small mark for each provider of AI models.
import { Bot } from 'lucide-react'
import { cn } from '../cn'

/** Marks without a colour of their own take the text's. */
type Mark = { shape: string; color?: string; ownColors?: true }

/**
 * Stroked in opaque black because these marks serve as a mask, of which only the opacity counts.
 * The colour seen is that of the element behind it.
 */
const line = (path: string) =>
  `<path d="${path}" fill="none" stroke="#000" stroke-width="1.6" stroke-linecap="round" stroke-linejoin="round"/>`

const claudeCode: Mark = {
  shape: line('M8 1.8v12.4M1.8 8h12.4M3.6 3.6l8.8 8.8M12.4 3.6l-8.8 8.8'),
  color: 'text-[#c15f3c] dark:text-[#e99a7b]',
}
const codex: Mark = {
  shape: line('M8 1.4 13.7 4.7v6.6L8 14.6 2.3 11.3V4.7zM5.8 6.2 7.6 8 5.8 9.8M8.8 10h2'),
}
/**
 * The closing h.01 is a line of almost no length, which the round caps turn into a dot.
 */
const deepSeekHarness: Mark = {
  shape: line(
    'M1.6 7.6c2.2-3.4 7.4-3.8 9.8-.4 1 .2 2.2-.4 3-1.6.2 4.6-2.6 7.6-6.4 7.6S2 10.8 1.6 7.6M5.4 8.2h.01',
  ),
  color: 'text-[#4d6bfe] dark:text-[#8197ff]',
}
/**
 * Keyed by provider id, and several ids may share a mark: openai shows that of codex. A mark with
 * ownColors is drawn as an image, so it brings its own fills instead of using line().
 */
const MARKS: Record<string, Mark> = {
  codex,
  claudeCode,
  cursorAgent: { shape: line('M3 2.4 13.4 7 8.9 8.7 7 13.4z') },
  grok: { shape: line('M12.2 4.6A5.6 5.6 0 1 0 13.4 9.4M5.8 10.2 14 2') },
  kimiCode: { shape: line('M3.6 2.6v10.8M10.6 2.6 3.9 8.2l6.7 5.2M13.2 3.4h.01') },
  codeBuddy: {
    shape:
      '<rect x="1.5" y="3" width="13" height="10" rx="4" fill="#5b5bf0"/>' +
      '<circle cx="5.6" cy="8" r="1.3" fill="#fff"/><circle cx="10.4" cy="8" r="1.3" fill="#fff"/>',
    ownColors: true,
  },
  deepSeekHarness,
  doubao: {
    shape:
      '<path d="M5 2.2c4.6-1.6 9.2 2 9 6.6-.2 4-4 6-7 4.6-2-1-1.4-2.8-3-4.2C1.6 7.2 2.2 3.2 5 2.2z" fill="#36b37e"/>' +
      '<circle cx="7.2" cy="6.8" r="1" fill="#fff"/><circle cx="10.6" cy="6.8" r="1" fill="#fff"/>',
    ownColors: true,
  },
  anthropic: claudeCode,
  openai: codex,
  deepseek: deepSeekHarness,
}

/**
 * The encoding is needed because the shapes hold # and double quotes: a bare # would start a URL
 * fragment and cut the picture off, and a bare quote would end the url("...") of the mask. Paths
 * are drawn on a grid of 16 by 16.
 */
const pictureOf = ({ shape }: Mark) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16">${shape}</svg>`)}`

/**
 * Hidden from assistive technology, so the provider's name has to stand next to it as text.
 */
export function AiProviderIcon({ providerId, className }: { providerId: string; className?: string }) {
  // Without hasOwn, an id such as "constructor" would find what every object inherits. An unknown
  // id gets the Bot icon.
  const mark = Object.hasOwn(MARKS, providerId) ? MARKS[providerId] : undefined
  return (
    <span
      aria-hidden
      data-provider-icon={providerId}
      className={cn('inline-flex size-4 shrink-0', mark?.color, className)}
    >
      {!mark && <Bot className="size-full" />}
      {mark?.ownColors && (
        <img src={pictureOf(mark)} alt="" draggable={false} className="size-full object-contain" />
      )}
      {mark && !mark.ownColors && (
        <span
          className="size-full bg-current"
          style={{ mask: `url("${pictureOf(mark)}") center / contain no-repeat` }}
        />
      )}
    </span>
  )
}
