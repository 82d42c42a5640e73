import { join } from 'node:path'
import type { Frame, Page } from 'playwright-core'
import { inject, vi } from 'vitest'
import { writePlugin, type TestPlugin } from '../../plugins/plugin-folders.ts'
import type { Interface } from '../../support/browser.ts'
import { openProjectWindow } from '../../support/project-window.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'

/** The window of a project in which these plugins, by id, are on. */
export async function openPluginWindow(
  app: Pick<Interface, 'openPage'>,
  plugins: Record<string, TestPlugin>,
  options?: Parameters<typeof openProjectWindow>[1],
) {
  const bundled = await temporaryFolder()
  for (const [id, plugin] of Object.entries(plugins)) {
    await writePlugin(join(bundled, id.replace('/', '-')), {
      ...plugin,
      manifest: { ...plugin.manifest, id },
    })
  }
  const environment = {
    BRIVALTO_BUNDLED_PLUGINS_DIR: bundled,
    BRIVALTO_PLUGIN_FRAME_ANCESTORS: new URL(inject('interfaceUrl')).origin,
  }
  const window = await openProjectWindow(app, { ...options, environment })
  for (const id of Object.keys(plugins)) {
    await window.ask(`/projects/${window.project.id}/plugins/${id}`, { on: true }, 'PUT')
  }
  const say = async (text: string) => {
    await window.prompt.fill(text)
    await window.prompt.press('Enter')
  }
  return { ...window, say }
}

/** The frame of a panel's page, once its script has left `host` there. */
export function connectedPage(page: Page, title: string): Promise<Frame> {
  return vi.waitFor(
    async () => {
      const guard = await page.locator(`.plugin-frame[aria-label="${title}"]`).elementHandle()
      const [frame] = (await guard.contentFrame())!.childFrames()
      if (!(await frame?.evaluate('"host" in globalThis'))) throw new Error(`${title} hasn't connected`)
      return frame!
    },
    { timeout: 30_000 },
  )
}

/** What a page's request answers, or the sentence that refuses it. */
export function askHost(frame: Frame, method: string, params?: object): Promise<unknown> {
  return frame.evaluate(
    `host.request('${method}', ${JSON.stringify(params)}).catch(({ message }) => message)`,
  )
}
