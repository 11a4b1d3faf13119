// The tutorial that a new member plays through, and where the window shows it.
import { Chat } from '../chat-column/Chat'
import { createStore } from '../state/createStore'

const howto = createStore({ hidden: false })
export const useHowto = howto.use
export const showHowto = (show: boolean) => howto.set({ hidden: !show })
export const useOnHowto = () => false
export const HowtoChat = Chat
export const HowtoLayer = () => null
export const HowtoSection = () => null
export const HowtoHeader = () => null
