/*
 * Draws the question mark button and, behind it, a dialog with the keyboard shortcuts and usage
 * notes. Where a guide is at hand for the current screen, the button opens a menu that leads to
 * the guide panel or to the dialog; elsewhere a press opens the dialog at once. Whether the dialog
 * is open is local state, while the guide panel keeps its own in a shared store. The shortcuts are
 * plain text, built from the current strings on each draw and cut at the spaces into key caps.
 */
import { CircleQuestionMark, GraduationCap, Keyboard } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { closeGuidePanel, guideStore, openGuidePanel } from '../../../../kits/help-tips/guideStore'
import { useStore } from '../../../../kits/help-tips/store'
import { UsageNotes } from '../components/UsageNotes'
import { Button } from '../components/ui/button'
import { Dialog, DialogContent, DialogTitle } from '../components/ui/dialog'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../components/ui/dropdownMenu'
import { useHowtoGuideHere } from '../guides/HowtoScreens'
import { mod } from '../lib/platform'
import type { Strings } from '../words/tables'
import { useStrings } from '../words/useStrings'

export function HelpButton() {
  const t = useStrings()
  // Kept here, with the dialog drawn beside the menu and not inside it: the menu's content goes
  // away once an item is picked and would take the dialog with it.
  const [open, setOpen] = useState(false)
  const withGuide = useHowtoGuideHere()
  const guideOpen = useStore(guideStore, state => state.open)
  const showKeys = () => setOpen(true)
  return (
    <>
      {withGuide ? (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <QuestionMark />
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <DropdownMenuItem
              data-ui-id="help-guide"
              onSelect={() => (guideOpen ? closeGuidePanel() : openGuidePanel())}
            >
              <GraduationCap />
              {t.helpPage.guide}
            </DropdownMenuItem>
            <DropdownMenuItem data-ui-id="help-keys" onSelect={showKeys}>
              <Keyboard />
              {t.helpPage.keys}
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      ) : (
        <QuestionMark onClick={showKeys} />
      )}
      <Dialog open={open} onOpenChange={setOpen}>
        <HelpSheet />
      </Dialog>
    </>
  )
}

/**
 * The props are spread last, so what the menu trigger hands down through asChild, or a plain
 * onClick, reaches the real button and wins over the defaults.
 */
function QuestionMark(props: ComponentProps<typeof Button>) {
  const t = useStrings()
  return (
    <Button variant="ghost" size="icon-xs" data-ui-id="help" aria-label={t.help} title={t.help} {...props}>
      <CircleQuestionMark />
    </Button>
  )
}

/**
 * A space in the keys text starts a new cap: '⇧ ← →' gives three, 'F10' one. The text is also the
 * React key of its line, so it may stand only once in a group; 'Space' occurs twice, but in
 * different groups.
 */
type Shortcut = [keys: string, words: string]
/**
 * The digits, comma, B, J and F repeat what act in useShortcuts handles. Nothing ties the two
 * together, so a change there needs one here.
 */
const shortcutGroups = ({ helpPage: words, tabs }: Strings): [heading: string, shortcuts: Shortcut[]][] => [
  [
    words.anywhere,
    [
      [`${mod}1–5`, words.places],
      [`${mod},`, tabs.settings],
      [`${mod}B`, words.sidebar],
      [`${mod}J`, words.chat],
      [`${mod}F`, words.search],
      ['F10', words.menu],
    ],
  ],
  [
    words.player,
    [
      ['Space', words.play],
      ['← →', words.frame],
      ['⇧ ← →', words.frames],
    ],
  ],
  [
    words.effects,
    [
      ['← → ↑ ↓', words.move],
      ['Enter', words.open],
      ['Space', words.pick],
      [`${mod}A`, words.all],
      [`${mod}S`, words.save],
      ['Esc', words.esc],
    ],
  ],
]

function HelpSheet() {
  const t = useStrings()
  return (
    <DialogContent data-ui-id="help-dialog" className="max-w-[512px]">
      <DialogTitle>{t.help}</DialogTitle>
      <div className="gap-8 sm:columns-2">
        {shortcutGroups(t).map(([heading, shortcuts]) => (
          <section key={heading} className="mb-4 break-inside-avoid">
            <h3 className="mb-1 text-muted-foreground text-xs">{heading}</h3>
            {shortcuts.map(([keys, words]) => (
              <p key={keys} className="flex min-h-7 items-center justify-between gap-3">
                {words}
                <Keys text={keys} />
              </p>
            ))}
          </section>
        ))}
      </div>
      <section className="border-t pt-4">
        <h3 className="mb-1.5 text-muted-foreground text-xs">{t.usage}</h3>
        <UsageNotes />
      </section>
    </DialogContent>
  )
}

/** One cap for each part of the text between spaces. */
export const Keys = ({ text }: { text: string }) => (
  <span className="flex shrink-0 gap-1">
    {text.split(' ').map(key => (
      <kbd
        key={key}
        className="min-w-5 rounded border border-b-2 bg-muted px-1 text-center font-sans text-[11px] text-muted-foreground leading-[18px]"
      >
        {key}
      </kbd>
    ))}
  </span>
)
