import { peerScenes } from './scenes.ts'
import { OPENCODE_ACP } from './tools.ts'

peerScenes(OPENCODE_ACP)
