// The shell's process under `npm start`.
import { loadEnvironmentFiles } from '../../../daemon/core/environment.ts'
import { loadShell } from '../../main.ts'
import { ROOT } from '../checkout-folders.ts'
import { createChromiumPlatform } from './index.ts'

await loadEnvironmentFiles(ROOT, 'development') // first, since they may name the data folder
const shell = await loadShell(createChromiumPlatform(process.env))
if ((await shell?.start()) && shell?.mainWindow.current)
  console.log('Brivalto is open in its own window.\nPress Ctrl+C to close it.')
