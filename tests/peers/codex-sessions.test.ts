import { sessionScenes } from './scenes.ts'
import { CODEX } from './tools.ts'

sessionScenes(CODEX)
