// How admin pages are shown in the sidebar and the top bar.
import { Bot, ChartColumn, Cpu, type LucideIcon, Shield, SquareTerminal, Users, Wrench } from 'lucide-react'
import type { AdminPageEntry } from '../../../bridge/admin'
import { useLang } from '../state/lang'

/**
 * Turns what an admin page says about itself into an icon and a name in the window's language.
 */
const ICONS = new Map<string, LucideIcon>([
  ['bot', Bot],
  ['chart', ChartColumn],
  ['cpu', Cpu],
  ['terminal', SquareTerminal],
  ['users', Users],
  ['wrench', Wrench],
])
/**
 * An unknown icon name, such as 'rocket', gets the shield rather than an error.
 */
export const adminIcon = (name: string) => ICONS.get(name) ?? Shield

export const useChinese = () => useLang() === 'zh'

export function useAdminName() {
  const lang = useLang()
  return ({ name }: AdminPageEntry) => name[lang]
}
