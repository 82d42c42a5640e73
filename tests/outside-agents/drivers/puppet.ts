/*
 * Builds a driver whose tool is a process that the test plays by hand. The tool's binary is a
 * small shell script that runs `puppet.mjs`, which connects back to a socket in a temporary
 * folder. Lines that the test sends there become the tool's standard output, and the tool's
 * standard input comes back as lines to read. A test starts some work on the driver, awaits
 * `launched` for the process and then talks through the puppet.
 */
import { on, once } from 'node:events'
import { mkdir, writeFile } from 'node:fs/promises'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { onTestFinished } from 'vitest'
import { BridgeRegistry } from '../../../daemon/agent-runtimes/service/bridge-registry.ts'
import type {
  DriverContext,
  NativeDriver,
  NativeTurnInput,
} from '../../../daemon/agent-runtimes/session/driver.ts'
import { ToolBridge } from '../../../daemon/agent-runtimes/session/tool-bridge.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { recordingSink } from '../codex/driver-rig.ts'

// oxlint-disable-next-line typescript/no-explicit-any -- tests look into messages freely
export type Json = any
export type Puppet = Awaited<ReturnType<typeof openPuppet>>

export const IMAGE = { type: 'image', mimeType: 'image/png', data: 'AAAA' } as const
export const TOOL_RESULT = {
  content: [{ type: 'text' as const, text: 'Painted' }],
  details: { path: 'fox.png' },
}
/**
 * JSON that is no object, text that is no JSON, and an object without known fields: a driver has
 * to pass over all of them.
 */
export const JUNK = ['null', '[1]', 'Loading…', '{}']

const TOOLS = ['generate_image', 'update_plan'].map((name) => ({
  name,
  label: name,
  description: name,
  parameters: { type: 'object' },
  execute: async () => TOOL_RESULT,
}))

/** A driver whose tool is a puppet. `launched` resolves to the next process that the driver starts. */
export async function puppetRig<Driver extends NativeDriver>(
  create: (context: DriverContext) => Driver,
  own: Partial<DriverContext> = {},
) {
  const folder = await temporaryFolder()
  const socketPath = join(folder, 'socket') // not a port, which another test may still be polling
  const listener = createServer().listen(socketPath)
  // Listens from the start and queues connections, so a process that starts before `launched` is
  // called isn't lost.
  const sockets = on(listener, 'connection')
  onTestFinished(() => void listener.close())
  await once(listener, 'listening')
  const [binaryPath, workspacePath] = [join(folder, 'tool'), join(folder, 'game')]
  // `exec` replaces the shell, so the process that the driver holds is the puppet itself.
  const script = `#!/bin/sh\nexec "${process.execPath}" "${import.meta.dirname}/puppet.mjs" "${socketPath}" "$@"\n`
  await Promise.all([writeFile(binaryPath, script, { mode: 0o755 }), mkdir(workspacePath)])

  const bridge = new ToolBridge(TOOLS)
  const bridges = new BridgeRegistry(() => 'http://127.0.0.1:1')
  const context: DriverContext = {
    binaryPath,
    workspacePath,
    env: {},
    privateDirectory: folder,
    processDirectory: join(folder, 'processes'),
    instructions: 'Make games.',
    bridge,
    // Handlers are registered here and reached through `callOverHttp`, which asks the registry
    // directly, without a network request.
    httpBridge: (handlers) => bridges.registerBridge(bridge, handlers),
    permissionMode: 'default',
    skillDirectories: [],
    model: 'small',
    ...own,
  }
  const driver = create(context)
  onTestFinished(() => driver.dispose())
  return {
    driver,
    context,
    launched: async () => openPuppet((await sockets.next()).value![0]),
    run: (input: Partial<NativeTurnInput> = {}) => {
      const recording = recordingSink()
      const message = { text: 'Hello', images: [], readOnly: false, ...input }
      const outcome = driver.runTurn(message, recording.sink, recording.signal)
      // Keeps an early rejection from counting as unhandled. `outcome` itself still rejects for
      // whoever awaits it.
      outcome.catch(() => {}) // the test looks at it later
      return { ...recording, outcome }
    },
    callOverHttp: (authorization: string, name: string, args: object) =>
      bridges.handleBridgeRequest(authorization, {
        id: 7,
        method: 'tools/call',
        params: { name, arguments: args },
      }),
  }
}

async function openPuppet(socket: Socket) {
  // A process that ends abruptly can reset the socket. The error is ignored because `close`
  // follows it and settles `exited`.
  const exited = new Promise((resolve) => socket.on('error', () => {}).on('close', resolve))
  const lines = on(
    createInterface({ input: socket }).on('error', () => {}),
    'line',
  )
  const read = async (): Promise<Json> => JSON.parse((await lines.next()).value![0])
  // Strings go out as they are, so a test can send lines that aren't JSON.
  const send = (...messages: (object | string)[]) =>
    void socket.write(
      messages.map((each) => `${typeof each === 'string' ? each : JSON.stringify(each)}\n`).join(''),
    )
  // The puppet's first line holds its arguments and environment, and must be read before any input
  // from the driver.
  const launch: { args: string[]; env: Record<string, string> } = await read()
  // The puppet writes these words to standard error and exits with code 3.
  return { ...launch, read, send, exited, die: (lastWords: string) => send(`!exit ${lastWords}`) }
}
