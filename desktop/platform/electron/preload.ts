// Runs in the main window's page before its scripts, in a world of its own.
import { contextBridge, ipcRenderer, webFrame, webUtils } from 'electron'
import { createBridge, type BridgeFacts } from '#shared/desktop/create-bridge.ts'

if (process.isMainFrame) {
  // Asked for, because other processes of the same user can read a command line.
  const facts = ipcRenderer.sendSync('brivalto:desktop-runtime') as BridgeFacts | null
  const bridge = createBridge(facts, {
    async invoke(channel, args) {
      const answer = (await ipcRenderer.invoke(channel, ...args)) as { value?: unknown; error?: string }
      if (answer.error !== undefined) throw new Error(answer.error)
      return answer.value
    },
    listen(channel, listener) {
      const withoutEvent = (_event: unknown, ...data: unknown[]) => listener(...data)
      ipcRenderer.on(channel, withoutEvent)
      return () => void ipcRenderer.off(channel, withoutEvent)
    },
    zoom: { get: () => webFrame.getZoomFactor(), set: (factor) => webFrame.setZoomFactor(factor) },
    pathForFile: (file) => webUtils.getPathForFile(file),
  })
  contextBridge.exposeInMainWorld('brivaltoDesktop', bridge)
}
