// Everything that runs or ran, here and on the server.
import { ListChecks } from 'lucide-react'
import { OnItsWay } from '../components/OnItsWay'
import { useStrings } from '../words/useStrings'

export const TasksPage = () => <OnItsWay title={useStrings().tabs.tasks} icon={ListChecks} />
/** The page's row in the sidebar. */
export const TasksRow = () => null
