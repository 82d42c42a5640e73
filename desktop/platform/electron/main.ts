// Electron's main process.
import { app } from 'electron'
import { loadEnvironmentFiles } from '../../../daemon/core/environment.ts'
import { loadShell } from '../../main.ts'
import { ROOT } from '../checkout-folders.ts'
import { createElectronPlatform } from './index.ts'

// First, since they may name the data folder.
await loadEnvironmentFiles(ROOT, app.isPackaged ? 'production' : 'development')
// Electron becomes ready only after this module's top-level awaits, so the start, which waits for that, isn't one.
const shell = await loadShell(createElectronPlatform())
void shell?.start()
