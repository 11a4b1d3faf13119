// The pages that the maker's developers write for themselves.
import type { AdminPageEntry } from '../../../bridge/admin'

export const useAdminPages = (): AdminPageEntry[] => []
export const AdminPage = () => null
