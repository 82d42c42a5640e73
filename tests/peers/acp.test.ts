import { sessionScenes, turnScenes } from './scenes.ts'
import { OPENCODE_ACP } from './tools.ts'

turnScenes(OPENCODE_ACP)
sessionScenes(OPENCODE_ACP)
