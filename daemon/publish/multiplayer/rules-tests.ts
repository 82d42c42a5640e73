/*
 * Runs one test file of a game against its rules and turns the outcome into counts and a text. The
 * file is first located and checked to lie inside the game, then run, and its results become one
 * line per test below a summary.
 */
import { access, constants, stat } from 'node:fs/promises'
import { relative, resolve, sep } from 'node:path'
import {
  GAME_RULES_TEST_FILE,
  RULES_TEST_TIMEOUT_MS,
  runGameRulesTests,
} from '../../../packages/multiplayer-server/src/rules/index.ts'
import { containedPath, isInside } from '../../core/files/contained-path.ts'
import type { RulesTests } from '../../tools/agent-tools/game-service-tools.ts'
import { gameFolder, type Game } from './multiplayer-workspace.ts'

const SHOWN_ERROR_LENGTH = 600

/** Runs a game's tests of its own rules, and words the result for the agent. */
export async function runWorkspaceRulesTests(
  game: Game,
  file = GAME_RULES_TEST_FILE,
  { signal, testTimeout = RULES_TEST_TIMEOUT_MS }: { signal?: AbortSignal; testTimeout?: number } = {},
): Promise<RulesTests> {
  const root = await gameFolder(game)
  const path = await findTestFile(root, file)
  const { results, timedOut } = await runGameRulesTests(path, { gameFolder: root, signal, testTimeout })

  const lines = results.map(
    ({ name, ok, error }) =>
      `${ok ? 'ok' : 'FAILED'} - ${name}${error ? `: ${error.slice(0, SHOWN_ERROR_LENGTH)}` : ''}`,
  )
  // Compared with `undefined`, so that a test with an empty name still counts as timed out.
  const wasCutOff = timedOut !== undefined
  if (wasCutOff) {
    lines.push(
      `TIMED OUT - ${timedOut}: still running after ${testTimeout / 1000} seconds, so the tests after it did not run. Look for a loop that never ends in the rules or the test.`,
    )
  }
  if (lines.length === 0)
    lines.push('No tests ran. Register them with test(name, fn) from src/brivalto/testing.js.')

  // The test that timed out isn't among the results. If the first test hangs, the summary reads '0
  // passed, 0 failed, 1 timed out.'
  const passed = results.filter(({ ok }) => ok).length
  const failed = results.length - passed
  const summary = `${passed} passed, ${failed} failed${wasCutOff ? ', 1 timed out' : ''}.`
  const text = `${relative(root, path).replaceAll(sep, '/')}: ${summary}\n${lines.join('\n')}`
  return { text, passed, failed, ...(wasCutOff && { timedOut }) }
}

async function findTestFile(root: string, file: string) {
  const path = resolve(root, file)
  const outside = new Error("The test file must be inside the game's folder.")
  // An absolute `file` replaces the root in `resolve`, and '..' climbs out of it; both stop here,
  // before the disk is touched.
  if (!isInside(path, root)) throw outside
  if (!(await isReadableFile(path))) {
    throw new Error(
      `Write ${file} first: import { test, simulateRoom } from "../src/brivalto/testing.js" and the rules, as src/brivalto/README.md describes.`,
    )
  }
  // The path alone can't show where a link leads, so this second check runs once the file is known
  // to exist.
  if (!(await containedPath(root, path))) throw outside
  return path
}

function isReadableFile(path: string) {
  return access(path, constants.R_OK).then(
    async () => (await stat(path)).isFile(),
    () => false,
  )
}
