// The service's own subsystems without its HTTP server, driven over the child channel: `runner-main.ts <data folder>`.
import { createWriteStream } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { ToolId } from '#shared/core/contracts.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { MODEL3D_PROTOCOLS } from '#shared/media/model3d/model3d-operations.ts'
import { loadServices } from '../../../../daemon/app/lifecycle.ts'
import { createServices } from '../../../../daemon/app/services.ts'
import { moveVendorSettings } from '../../../../daemon/app/vendor-settings.ts'
import { createHttpServer } from '../../../../daemon/core/http/http-server.ts'
import { NetworkSettingsService } from '../../../../daemon/core/network/network-settings.ts'
import { activateNetworkProxy } from '../../../../daemon/core/network/proxy.ts'
import { KeyProtection } from '../../../../daemon/core/settings/key-protection.ts'
import { NOTHING_MOVED } from '../../../../daemon/media/migration/moved-selections.ts'
import { saveGeneratedMedia } from '../../../../daemon/tools/runner/media-generation.ts'
import type { ToolRequest } from '../../../../daemon/tools/runner/tool-request.ts'

const dataDirectory = process.argv[2]!
const environment = process.env
const networkSettings = new NetworkSettingsService(dataDirectory, { environment })
await networkSettings.load()
await activateNetworkProxy(networkSettings.runtime())
const { log } = createHttpServer()
const keyProtection = new KeyProtection(dataDirectory)
/** As in `../../reviewed-service.ts`. Without any, no vendor's settings are looked at. */
const { releases: reviewedReleases } = JSON.parse(environment.TEST_BUILD ?? '{"releases":[]}')
const vendorNeeds = { dataDirectory, keyProtection, reviewedReleases, safeMode: false }
const agentDirectory = join(dataDirectory, 'agent')
const services = createServices(
  {
    version: '0',
    root: dataDirectory,
    environment,
    dataDirectory,
    agentDirectory,
    networkSettings,
    keyProtection,
    reviewedReleases,
    movedVendors: reviewedReleases.length > 0 ? await moveVendorSettings(vendorNeeds) : NOTHING_MOVED,
    bundledPluginsDirectory: environment.BRIVALTO_BUNDLED_PLUGINS_DIR,
  },
  log,
)
await loadServices(services, log)
const { manager: projects } = services.projects
const { runner } = services.tools
const project = projects.list()[0] ?? (await projects.create('Fox'))

const commands = {
  async connect(apiKey: string) {
    for (const vendor of MODEL3D_PROTOCOLS) await services.models.vendorKeys[vendor].update(apiKey)
  },
  async connectPlugin(id: string, apiKey: string) {
    await services.plugins.services.setEveryProject(id, true)
    await services.plugins.services.configure(id, { apiKey })
  },
  addFile: (name: string, bytes: Uint8Array) => writeFile(join(project.workspacePath, name), bytes),
  /** Generates and saves the asset, as a canvas job does. */
  async generate(toolId: ToolId, request: ToolRequest, recoveryId: string) {
    const run = await runner.runPrepared(toolId, request, undefined, { recoveryId, projectId: project.id })
    await saveGeneratedMedia(project, { projects, tools: runner }, { run, prompt: undefined })
    return 'Saved'
  },
  async download(url: string) {
    await pipeline(
      (await fetch(url)).body!,
      createWriteStream(join(dataDirectory, `${Date.now()}.glb`), { flush: true }),
    )
  },
  usage: async () => ({
    rss: process.memoryUsage.rss(),
    peakRss: await peakRss(),
    cpu: process.cpuUsage(),
  }),
}
export type RunnerCommands = typeof commands

/** Linux only. `resourceUsage().maxRSS` would include what the parent held when it forked this process. */
async function peakRss() {
  const status = await readFile('/proc/self/status', 'utf8')
  return Number(/^VmHWM:\s+(\d+) kB$/m.exec(status)![1]) * 1024
}

process.on('message', ({ id, name, args }: { id: number; name: keyof RunnerCommands; args: never[] }) => {
  const command: (...args: never[]) => Promise<unknown> = commands[name]
  command(...args).then(
    (result) => process.send!({ id, result }),
    (error: unknown) => process.send!({ id, error: errorMessage(error) }),
  )
})
process.on('disconnect', () => process.exit())
process.send!('ready')
