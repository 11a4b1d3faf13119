import { createContext, useContext } from 'react'

export const RailContext = createContext(false)

/** Whether the sidebar is the rail: folded, with nothing but the icons of its rows. */
export const useSidebarRail = () => useContext(RailContext)
