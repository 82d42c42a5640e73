import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, inject, onTestFinished, test } from 'vitest'
import type { DesktopBridge } from '#shared/desktop/bridge.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { writePlugin } from '../../plugins/plugin-folders.ts'
import { openNewProject } from '../../support/browser-panel.ts'
import { startApplication, startDisplay } from '../../support/desktop.ts'
import { startScriptedModelServer } from '../../support/scripted-model-server.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { serviceClient } from '../../support/test-service.ts'
import { NOTES_PLUGIN } from './notes-plugin.ts'
import { connectedPage } from './plugin-window.ts'

test(
  'under `npm start` a panel shows and saves, and the agent sees a closed one and its own draft',
  { timeout: 120_000 },
  async () => {
    const model = await startScriptedModelServer({
      aside: 'Leap',
      supportsImages: true,
      steps: [
        { calls: [{ name: 'panel_screenshot', args: { panel: 'draft' } }] },
        { text: 'It looks fine.' },
      ],
    })
    onTestFinished(() => model.close())
    const bundled = await temporaryFolder()
    await writePlugin(join(bundled, 'kit'), NOTES_PLUGIN)
    await fetch(inject('interfaceUrl')) // waits for the run's one build
    using display = await startDisplay()
    await using app = await startApplication(await temporaryFolder(), display, {
      BRIVALTO_BUNDLED_PLUGINS_DIR: bundled,
    })
    const page = await app.window()
    const { daemonUrl, token } = await page.evaluate<DesktopBridge['runtime']>('brivaltoDesktop.runtime')
    const { ask, call } = serviceClient({ url: daemonUrl, token })
    await ask('/settings/models/providers/custom', model.provider)
    const id = await openNewProject(page)
    await ask(`/projects/${id}/plugins/acme/kit`, { on: true }, 'PUT')

    const notes = await connectedPage(page, 'Notes')
    // Its policy doesn't close WebRTC, which would be a network of its own. A frame in it is a new chance.
    await notes.evaluate(`const frame = document.createElement('iframe')
      frame.srcdoc = '<p>Inner</p>'
      document.body.append(frame)`)
    await expect.poll(() => notes.childFrames()[0]?.url()).toBe('about:srcdoc')
    for (const frame of [notes, notes.childFrames()[0]!])
      expect(await frame.evaluate('[typeof RTCPeerConnection, typeof webkitRTCPeerConnection]')).toEqual([
        'undefined',
        'undefined',
      ])
    expect(await page.evaluate('typeof RTCPeerConnection')).toBe('function')
    await notes.evaluate('host.files.write("notes.txt", "More lava")')
    const { workspacePath } = await ask<ProjectRecord>(`/projects/${id}`)
    expect(await readFile(join(workspacePath, 'notes.txt'), 'utf8')).toBe('More lava')

    async function agentSees(answer: string) {
      const prompt = page.getByRole('textbox', { name: 'Prompt' })
      await prompt.fill('Look at the draft')
      await prompt.press('Enter')
      await page.locator('.turn').getByText(answer).waitFor()
      const { body } = model.requests.findLast((request) => request.body.tools)! // the project's naming may be later
      const [, picture] = /data:image\/webp;base64,([^"]+)/.exec(JSON.stringify(body))!
      expect((await sharp(Buffer.from(picture!, 'base64')).stats()).entropy).toBeGreaterThan(0.05) // not blank
    }
    await agentSees('It looks fine.')
    expect(await page.getByRole('tab', { name: 'Draft', exact: true }).count()).toBe(0)

    const { projectId } = await call('POST /plugins/setup-sessions', { body: undefined })
    const workspace = await ask<ProjectRecord>(`/projects/${projectId}`)
    const manifest = { ...NOTES_PLUGIN.manifest, id: 'personal/notes' }
    await writePlugin(join(workspace.workspacePath, 'notes'), { ...NOTES_PLUGIN, manifest })
    const manage = (args: object) => ({ calls: [{ name: 'plugin_manage', args }] })
    model.reply(
      manage({ action: 'prepare', input: { path: 'notes' } }),
      manage({ action: 'preview', input: { panel: 'notes' } }),
      { text: 'The preview too.' },
    )
    await page.evaluate(`location.hash = '#/projects/${projectId}'`)
    await page.waitForURL(/#\/plugins\/builder\//) // until then, the first project's prompt may still stand
    await agentSees('The preview too.')
  },
)
