import { readdir, readFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { inject, onTestFinished } from 'vitest'
import { openInterface } from '../../support/browser.ts'
import { startApplication, startDisplay } from '../../support/desktop.ts'
import { startStudioVendor, STUDIO_KEY } from '../../support/media/studio-vendor.ts'
import { startScriptedModelServer } from '../../support/scripted-model-server.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService } from '../../support/test-service.ts'
import { personAt } from './person.ts'

export type Day = Awaited<ReturnType<typeof beginDay>>
/** Someone at the application's window. */
export type Ada = Awaited<ReturnType<Day['openApplication']>>

/** Made up, and never to be found in a log, a conversation or a game. */
export const KEYS = { models: 'made-up-model-key-4711', studio: STUDIO_KEY, mcp: 'made-up-server-token-4711' }

/** What consoles and logs may say on such a day. */
const EXPECTED = [
  /\/community\/games\b/, // there is no cloud
  /40[49].*\/cover\b/, // a new game has none, and gets none while its files change
  /404.*\/manifest\.json$/, // the game's SDK looks there first
  /401.*\/seats$/, // a game looks for its seat in a room that ended with the application
  /ERR_(CONNECTION_(REFUSED|RESET|CLOSED)|SOCKET_NOT_CONNECTED|EMPTY_RESPONSE)/, // a server that was just stopped
]

/** The names of the keys that a file's bytes hold. */
export function keysIn(bytes: Buffer): string[] {
  return Object.entries(KEYS).flatMap(([name, key]) => (bytes.includes(key) ? name : []))
}

/** A new computer with the application on it. Its models and vendors answer from here. */
export async function beginDay() {
  await fetch(inject('interfaceUrl')) // waits for the run's one build
  const [dataDirectory, agents, home] = [
    await temporaryFolder(),
    await temporaryFolder(),
    await temporaryFolder(),
  ]
  const model = await startScriptedModelServer({ aside: '{"name":"Star Catcher"}' })
  onTestFinished(() => model.close())
  const studio = await startStudioVendor()
  onTestFinished(() => studio[Symbol.asyncDispose]())
  const { NODE_EXTRA_CA_CERTS } = (await studio.serviceOptions(dataDirectory)).environment
  const environment = { HOME: home, NODE_EXTRA_CA_CERTS, BRIVALTO_AGENT_PATH: agents }
  const display = await startDisplay()
  /** What the consoles of all windows said. */
  const errors: string[] = []

  return {
    dataDirectory,
    /** Where coding agents are looked for. */
    agents,
    home,
    model,
    studio,
    consoleErrors: () => errors.filter(isUnexpected),

    async loggedErrors() {
      const logs = await Promise.all(
        ['daemon', 'main'].map((name) => readFile(join(dataDirectory, 'logs', `${name}.log`), 'utf8')),
      )
      return logs
        .join('\n')
        .split('\n')
        .filter((line) => /"level":[56]0|\[error\]|Uncaught/.test(line))
        .filter(isUnexpected)
    },

    /** The files of the application that hold one of the keys as it was typed. */
    async filesWithKeys() {
      const entries = await readdir(dataDirectory, { recursive: true, withFileTypes: true })
      const found: string[] = []
      for (const entry of entries.filter((each) => each.isFile())) {
        const path = join(entry.parentPath, entry.name)
        if (keysIn(await readFile(path)).length > 0) found.push(relative(dataDirectory, path))
      }
      return found
    },

    async openApplication() {
      const application = await startApplication(dataDirectory, display, environment)
      const { shell, exited, log, openedLinks } = application
      const end = async (signal: NodeJS.Signals, ...pids: number[]) => {
        for (const pid of [...pids, shell.pid!]) process.kill(pid, signal)
        await exited
      }
      return {
        ...personAt(await application.window(), errors),
        application: {
          openedLinks,
          close: () => end('SIGINT'),
          /** As a power cut does: neither the shell nor the service can finish anything. */
          killAtOnce: async () =>
            end('SIGKILL', Number((await log('daemon')).match(/(?<=\(pid )\d+/g)!.at(-1))),
        },
      }
    },

    /** As `npm run dev` shows it, with a community on this computer. Dispose of it. */
    async openWithCommunity() {
      const service = await startTestService({
        dataDirectory,
        environment: {
          ...environment,
          BRIVALTO_PLUGIN_FRAME_ANCESTORS: new URL(inject('localDebugInterfaceUrl')).origin,
        },
        development: true,
        preinstalledPluginsDirectory: undefined,
      })
      const browser = await openInterface(inject('localDebugInterfaceUrl'))
      const { page } = await browser.openPage('#/', { service })
      return {
        ...personAt(page, errors),
        async [Symbol.asyncDispose]() {
          await browser[Symbol.asyncDispose]()
          await service.stop()
        },
      }
    },
  }
}

function isUnexpected(message: string) {
  return !EXPECTED.some((pattern) => pattern.test(message))
}
