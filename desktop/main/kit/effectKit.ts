// The measuring kit's process. The core ends it after its last message.

import { COMMANDS } from './commands'
import type { CoreMessage } from './protocol'
import { talkToCore } from './talkToCore'

const take = talkToCore(COMMANDS, message => void process.send?.(message))
process.on('message', message => take(message as CoreMessage))
