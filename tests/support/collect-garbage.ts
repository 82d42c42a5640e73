import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

setFlagsFromString('--expose-gc')

/** What Node does after minutes, often in the middle of an answer: whatever hangs only on weak references is gone then. */
export const collectGarbage = runInNewContext('gc') as () => void
