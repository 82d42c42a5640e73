// The shell's process under `npm start`.
import { loadShell } from '../../main.ts'
import { createChromiumPlatform } from './index.ts'

const shell = await loadShell(createChromiumPlatform(process.env))
if ((await shell?.start()) && shell?.mainWindow.current)
  console.log('Brivalto is open in its own window.\nPress Ctrl+C to close it.')
