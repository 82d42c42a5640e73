/*
 * Sets up the real Codex driver against a fake server, for tests that control both ends.
 * `startRig` installs the fake and hands out `open`, which creates drivers on the same folder. A
 * driver's `run` passes a message to it together with a sink that records its reports, and `begin`
 * also returns Codex's side of that turn, through which the test answers. What was opened is
 * closed when the test finishes.
 */
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { CodexDriver } from '../../../daemon/agent-runtimes/codex/driver.ts'
import { codexServerIdentity } from '../../../daemon/agent-runtimes/codex/server-pool.ts'
import type {
  DriverContext,
  NativeTurnInput,
  NativeTurnSink,
} from '../../../daemon/agent-runtimes/session/driver.ts'
import { ToolBridge } from '../../../daemon/agent-runtimes/session/tool-bridge.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { installFakeCodex, type FakeServer } from './fake-codex.ts'

/**
 * Exported so that a test can compare what reaches Codex or the sink with what the tool returned.
 */
export const LOOK_RESULT = {
  content: [
    { type: 'text' as const, text: 'A fox' },
    { type: 'image' as const, mimeType: 'image/png', data: 'AAAA' },
  ],
  details: { seen: true },
}
const LOOK = {
  name: 'look',
  label: 'Look',
  description: 'Looks',
  parameters: { type: 'object' },
  execute: async () => LOOK_RESULT,
}

/** A fake Codex, and drivers that share its server. */
export async function startRig() {
  const folder = await temporaryFolder()
  const codex = await installFakeCodex(folder)
  onTestFinished(() => codex.close())

  async function open(own: Partial<DriverContext> = {}, idleMs?: number) {
    const tool = { binaryPath: codex.path, env: {}, skillDirectories: own.skillDirectories ?? [] }
    // The identity comes from the folder and the tool settings, so drivers opened with equal ones
    // agree on the server. Without `idleMs` the field is there but undefined.
    const codexServer = { ...(await codexServerIdentity(folder, tool)), idleMs }
    const driver = new CodexDriver({
      ...tool,
      codexServer,
      workspacePath: '/game',
      privateDirectory: folder,
      processDirectory: join(folder, 'processes'),
      instructions: 'Make games.',
      bridge: new ToolBridge([LOOK]),
      httpBridge: vi.fn(),
      permissionMode: ':workspace',
      model: 'sol',
      ...own,
    })
    onTestFinished(() => driver.dispose())

    // Does not wait for the turn: `outcome` is its promise, so a test can look at `shown` or call
    // `abort` while it runs.
    function run(input: Partial<NativeTurnInput> = {}) {
      const recording = recordingSink()
      const message = { text: 'Hello', images: [], readOnly: false, ...input }
      return { ...recording, outcome: driver.runTurn(message, recording.sink, recording.signal) }
    }
    /** A turn that Codex has accepted and that runs until the test ends it. */
    async function begin(input?: Partial<NativeTurnInput>) {
      // The listener has to be registered before the turn starts, and array elements are evaluated
      // from left to right. The other way round, the fake could find nobody waiting and end the
      // turn at once.
      const [turn, running] = [codex.nextTurn(), run(input)]
      return { ...running, turn: await turn }
    }
    return { driver, directory: codexServer.directory, run, begin }
  }
  return { folder, codex, open }
}

/** `shown` lists every report but the routine ones, each as its name and arguments. */
export function recordingSink() {
  const shown: unknown[][] = []
  const show =
    (name: string) =>
    (...args: unknown[]) =>
      void shown.push([name, ...args])
  // Reports made with `show` go into one list, which keeps their order across kinds. The `vi.fn`
  // ones stay out of it and are checked by themselves. Approvals are granted by default, while a
  // question to the user stays open until its signal aborts.
  const sink = {
    text: show('text'),
    textDone: show('textDone'),
    thinking: show('thinking'),
    thinkingDone: show('thinkingDone'),
    toolCall: show('toolCall'),
    toolResult: show('toolResult'),
    toolUpdate: show('toolUpdate'),
    proposedPlan: show('proposedPlan'),
    compaction: show('compaction'),
    error: show('error'),
    retryStart: show('retryStart'),
    limits: show('limits'),
    toolStarted: vi.fn(),
    nativeSession: vi.fn(),
    usage: vi.fn(),
    spent: vi.fn(),
    requestApproval: vi.fn<NativeTurnSink['requestApproval']>(async () => 'allow'),
    requestUserInput: vi.fn<NativeTurnSink['requestUserInput']>(
      (_request, { signal }) =>
        new Promise((resolve) =>
          signal.addEventListener('abort', () => resolve({ cancelled: true, answers: [] })),
        ),
    ),
  }
  const stop = new AbortController()
  return { sink, shown, signal: stop.signal, abort: () => stop.abort() }
}

/** Resolves once the driver has read everything that this server sent before. */
export async function heard(server: FakeServer): Promise<void> {
  // Messages on one connection keep their order, so the answer to this request comes after the
  // earlier ones were read. The thread id belongs to no turn of the rig.
  await server.ask('ping', { threadId: 'nobody' })
}
