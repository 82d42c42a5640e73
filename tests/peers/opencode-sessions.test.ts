import { sessionScenes } from './scenes.ts'
import { OPENCODE } from './tools.ts'

sessionScenes(OPENCODE)
