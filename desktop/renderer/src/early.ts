// The first module of the page: the core answers while the browser still runs all others, and the colours are right
// before anything is drawn.
import { followDark } from './lib/followDark'
import { startPage } from './state/startPage'

followDark()
startPage()
