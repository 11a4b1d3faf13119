/*
 * Shows the font of the plain captions on a button and opens a searchable list to change it. The
 * choice and the font lists belong to the SubtitleFont that is passed in; only the open state, the
 * search and the names refused by the last import are kept here. Picking a row goes through its
 * set, which saves and then reads the fonts again, so the button follows the answer and not the
 * click. An import either picks the new font in the same way or just reads the lists again.
 */
import { Check, ChevronDown, Import } from 'lucide-react'
import { useState } from 'react'
import { cn } from '../../../../../kits/cn'
import type { FontChoice, FontEntry } from '../../../../bridge/fonts'
import { Button } from '../../components/ui/button'
import { Input } from '../../components/ui/input'
import { Popover, PopoverList, PopoverTrigger } from '../../components/ui/popover'
import { bridge } from '../../state/bridge'
import { useStrings } from '../../words/useStrings'
import { isSameFont } from './drawnLines'
import { cssOf, plainCss, type SubtitleFont } from './subtitleFont'

export function SubtitleFontPicker({ font }: { font: SubtitleFont }) {
  const { fonts, fallback, css, refresh, set } = font
  const t = useStrings().subtitleFont
  const [isOpen, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  const [skipped, setSkipped] = useState<string[]>([])
  // Until the first answer fonts is null. These defaults then give no choice and two empty lists,
  // so the button reads as the default font.
  const { choice = null, missing = false, workspace = [], system = [] } = fonts ?? {}
  const nameOf = ({ family, zh }: Pick<FontEntry, 'family' | 'zh'>) => t.name(family, zh)
  // Looked up by family alone, workspace first, because it only serves the button's label. A
  // choice found in neither list is undefined here, and the label falls back to the bare family
  // name.
  const chosen = choice && [...workspace, ...system].find(({ family }) => family === choice.family)

  // Runs when the popover itself asks to open or close. The search is cleared on opening, not on
  // closing, and the lists are read anew because fonts may have changed since the last time.
  function show(open: boolean) {
    setOpen(open)
    if (!open) return
    setSearch('')
    void refresh()
  }
  // Closes the list at once, without waiting for the font to be saved. Null stands for the default
  // font.
  function choose(next: FontChoice | null) {
    setOpen(false)
    void set(next)
  }
  async function importFonts() {
    const { family, skipped: refused } = await bridge().fontsImport()
    // Replaced with each import, so the warning about refused files from an earlier one goes away.
    setSkipped(refused)
    // Choosing reads the lists again by itself through set. Without a family to choose, the
    // refresh has to be asked for, and the list stays open.
    if (family) choose({ family, from: 'workspace' })
    else await refresh()
  }

  const wanted = search.trim().toLowerCase()
  // The line break keeps the two names apart, so a search cannot match the end of one joined to
  // the start of the other. An empty search is part of every string and keeps all entries.
  const matching = (entries: readonly FontEntry[]) =>
    entries.filter(({ family, zh }) => `${family}\n${zh ?? ''}`.toLowerCase().includes(wanted))
  // A group without matches is dropped along with its heading, so an empty array means that
  // nothing matched, which is what the message below the list tests for.
  const groups = [
    { from: 'workspace' as const, title: t.workspace, entries: matching(workspace) },
    { from: 'system' as const, title: t.system, entries: matching(system) },
  ].filter(({ entries }) => entries.length > 0)

  return (
    <div data-ui-id="subtitle-font" className="flex flex-col gap-1.5">
      <span className="text-muted-foreground text-xs">{t.title}</span>
      <Popover open={isOpen} onOpenChange={show}>
        <PopoverTrigger asChild>
          <Button
            variant="outline"
            data-ui-id="subtitle-font-picker"
            aria-label={t.title}
            className="justify-between"
            style={{ fontFamily: css }}
          >
            <span className="truncate">
              {choice ? (missing || !chosen ? choice.family : nameOf(chosen)) : t.byDefault(fallback)}
            </span>
            <ChevronDown className="opacity-60" />
          </Button>
        </PopoverTrigger>
        <PopoverList
          data-ui-id="subtitle-font-list"
          aria-label={t.title}
          className="flex flex-col gap-1 overflow-hidden"
        >
          <Input
            value={search}
            placeholder={t.search}
            aria-label={t.search}
            onChange={({ currentTarget }) => setSearch(currentTarget.value)}
            className="h-8 shrink-0"
          />
          <div className="min-h-0 flex-1 overflow-y-auto">
            {!wanted && (
              <Option
                uiId="font-option-default"
                isChosen={choice === null}
                css={plainCss(fallback)}
                onPress={() => choose(null)}
              >
                {t.byDefault(fallback)}
              </Option>
            )}
            {groups.map(({ from, title, entries }) => (
              <section key={from}>
                <h3 className="px-2 pt-2 pb-1 text-muted-foreground text-xs">{title}</h3>
                {entries.map(entry => (
                  <Option
                    key={entry.family}
                    uiId={`font-option-${from}`}
                    title={entry.family}
                    isChosen={isSameFont(choice, entry.family, from)}
                    css={from === 'workspace' ? cssOf(entry.family, from) : plainCss(entry.family)}
                    onPress={() => choose({ family: entry.family, from })}
                  >
                    {nameOf(entry)}
                  </Option>
                ))}
              </section>
            ))}
            {wanted && groups.length === 0 && <p className="p-2 text-muted-foreground">{t.none}</p>}
          </div>
          <Button
            variant="ghost"
            data-ui-id="font-import"
            onClick={() => void importFonts()}
            className="justify-start"
          >
            <Import />
            {t.importFont}
          </Button>
        </PopoverList>
      </Popover>
      {missing && choice && (
        <p data-ui-id="subtitle-font-missing" className="text-warning text-xs">
          {t.missing(choice.family)}
        </p>
      )}
      {skipped.length > 0 && (
        <p className="wrap-anywhere text-failure text-xs">{t.skipped(skipped.join(', '))}</p>
      )}
    </div>
  )
}

/**
 * One font in the list, written in that font. With content-visibility the browser skips the
 * drawing of rows that are out of sight, and the 32px stand in for their height so that the scroll
 * bar stays steady. The check is hidden rather than left out, which keeps the names aligned.
 */
function Option(props: {
  uiId: string
  title?: string
  isChosen: boolean
  /**
   * A whole font-family list. System rows come with plainCss, since only the chosen system font
   * has faces loaded by the page.
   */
  css: string
  onPress: () => void
  children: string
}) {
  const { uiId, title, isChosen, css, onPress, children } = props
  return (
    <button
      type="button"
      title={title}
      aria-pressed={isChosen}
      data-ui-id={uiId}
      onClick={onPress}
      className={cn(
        'flex w-full items-center gap-2 rounded-md px-2 py-1.5 text-left outline-none hover:bg-accent focus-visible:bg-accent',
        '[contain-intrinsic-height:32px] [content-visibility:auto]',
      )}
      style={{ fontFamily: css }}
    >
      <Check className={cn('size-3.5 shrink-0', !isChosen && 'invisible')} />
      <span className="truncate">{children}</span>
    </button>
  )
}
