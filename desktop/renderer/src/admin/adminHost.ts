// Admin pages are scripts built from folders under the projects root. Each hands its component over here, and its
// imports read what the page offers it from the same global.
import * as react from 'react'
import * as jsx from 'react/jsx-runtime'
import { toast } from 'sonner'
import type { AdminPageEntry } from '../../../bridge/admin'
import { Button } from '../components/ui/button'
import { Input } from '../components/ui/input'
import { Switch } from '../components/ui/switch'
import { SettingRow, SettingsBody } from '../settings/SettingsPage'
import { getState, setState, useStore } from '../state/appState'
import { bridge } from '../state/bridge'
import { createStore } from '../state/createStore'
import { useChinese } from './adminNames'

type AdminHost = {
  pages: AdminPageEntry[]
  /** The component that the script of each folder registered last. */
  registered: Record<string, react.ComponentType>
  /** Grows with every registration, so that a page built anew is mounted anew. */
  loads: number
}

export const adminHost = createStore<AdminHost>({ pages: [], registered: {}, loads: 0 })

/** The script address last loaded for each folder. */
export const loadedFrom = new Map<string, string>()

const register = (folder: string, component: react.ComponentType) =>
  adminHost.set(({ registered, loads }) => ({
    registered: { ...registered, [folder]: component },
    loads: loads + 1,
  }))

/** Must run before any admin script does. */
export const publishAdminHost = () =>
  Object.assign(window, {
    __lumaquillAdmin: {
      modules: {
        react,
        jsx,
        admin: {
          bridge,
          useStore,
          getState,
          setState,
          useChinese,
          SettingsBody,
          SettingRow,
          Switch,
          Button,
          Input,
          toast,
        },
      },
      register,
    },
  })
