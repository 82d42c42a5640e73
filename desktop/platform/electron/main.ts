// Electron's main process.
import { loadShell } from '../../main.ts'
import { createElectronPlatform } from './index.ts'

// Electron becomes ready only after this module's top-level awaits, so the start, which waits for that, isn't one.
const shell = await loadShell(createElectronPlatform())
void shell?.start()
