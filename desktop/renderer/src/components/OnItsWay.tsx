// What a screen shows until its piece of the product exists.
import type { LucideIcon } from 'lucide-react'
import { useLang } from '../state/lang'

/**
 * The language is read through a hook in the middle of the markup, which is fine as long as that
 * call stays unconditional. Any language other than 'zh' gets the English words.
 */
export const OnItsWay = ({ title, icon: Icon }: { title: string; icon: LucideIcon }) => (
  <div className="flex h-full flex-col items-center justify-center p-8 text-center">
    <span className="mb-3 flex size-12 items-center justify-center rounded-2xl bg-brand/8 text-brand/80">
      <Icon className="size-5.5" strokeWidth={1.75} />
    </span>
    <p className="font-medium">{title}</p>
    <p className="text-muted-foreground">{useLang() === 'zh' ? '正在路上' : 'On its way'}</p>
  </div>
)
