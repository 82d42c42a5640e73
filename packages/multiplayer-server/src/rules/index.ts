import { stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { checkTickMs, createRoomAdapter, type RoomAdapter } from '../../../game-sdk/src/define-game.ts'
import { Sandbox, SandboxEnded, SandboxTimeout } from './sandbox.ts'

export const GAME_RULES_FILE = 'server/rules.ts'
export const GAME_RULES_TEST_FILE = 'server/rules.test.ts'
export const RULES_LOAD_TIMEOUT_MS = 5000
export const RULES_TEST_TIMEOUT_MS = 30_000

export interface RulesShape extends RoomAdapter {
  hasPlayerView: boolean
}

export interface RulesTestRun {
  results: { name: string; ok: boolean; error?: string }[]
  /** The name of the test that was cut off. */
  timedOut?: string
}

interface RunOptions {
  /** The folder whose files the code may read; by default the one above the file's own. */
  gameFolder?: string
  signal?: AbortSignal
  loadTimeout?: number
  testTimeout?: number
}

export async function findGameRules(gameFolder: string): Promise<string | undefined> {
  const file = join(gameFolder, GAME_RULES_FILE)
  const status = await stat(file).catch(() => undefined)
  return status?.isFile() ? file : undefined
}

/** What a room must know of a game's rules. They are loaded in a sandbox, never in this process. */
export async function inspectGameRules(file: string, options: RunOptions = {}): Promise<RulesShape> {
  await using sandbox = await Sandbox.start(
    'inspect',
    file,
    options.gameFolder ?? dirname(dirname(file)),
    options.signal,
  )
  const { mode, players, tickMs, hasPlayerView } = await loaded<RulesShape>(sandbox, GAME_RULES_FILE, options)
  return {
    ...createRoomAdapter(mode === 'realtime' ? mode : 'turn-based', players),
    ...(tickMs !== undefined && { tickMs: checkTickMs(tickMs) }),
    hasPlayerView,
  }
}

/** Runs a file's tests one by one in a sandbox, up to the first that hangs or ends the process. */
export async function runGameRulesTests(file: string, options: RunOptions = {}): Promise<RulesTestRun> {
  const { gameFolder = dirname(dirname(file)), testTimeout = RULES_TEST_TIMEOUT_MS, signal } = options
  await using sandbox = await Sandbox.start('test', file, gameFolder, signal)
  const results: RulesTestRun['results'] = []
  for (const name of await loaded<string[]>(sandbox, 'The test file', options)) {
    try {
      const { error } = await sandbox.next(testTimeout)
      results.push({ name, ok: error === undefined, ...(error !== undefined && { error }) })
    } catch (error) {
      if (error instanceof SandboxTimeout) return { results, timedOut: name }
      if (!(error instanceof SandboxEnded)) throw error
      results.push({ name, ok: false, error: `It ${error.message}, so the tests after it did not run.` })
      break
    }
  }
  return { results }
}

async function loaded<Value>(
  sandbox: Sandbox,
  what: string,
  { loadTimeout = RULES_LOAD_TIMEOUT_MS }: RunOptions,
) {
  const { value, error } = await sandbox.next(loadTimeout).catch((cause: unknown) => {
    if (cause instanceof SandboxEnded) return { value: undefined, error: `it ${cause.message}.` }
    if (!(cause instanceof SandboxTimeout)) throw cause
    const seconds = loadTimeout / 1000
    return {
      value: undefined,
      error: `it was still loading after ${seconds} seconds. Look for a loop that never ends.`,
    }
  })
  if (error !== undefined) throw new Error(`${what} could not be loaded: ${error}`)
  return value as Value
}
