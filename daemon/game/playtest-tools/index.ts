/*
 * Makes the game tool that an agent calls and turns each call into one driver request and one tool
 * result. A call first passes the capability check and then becomes a request: open resolves its
 * target at that moment, while the other operations work on sessions already open. Because the
 * parameter schema leaves nearly all fields optional, the request builders check what each
 * operation needs. The driver's answer is compared with the request before it is formatted, except
 * for close.
 */
import {
  abortError,
  ACT_TOGETHER_MAX_PLAYERS,
  ACT_TOGETHER_MIN_PLAYERS,
  DEFAULT_VIEWPORT,
  neededObservation,
  supportsGameUseOperation,
  type GameUseDriver,
  type GameUseOperation,
  type GameUseRequest,
  type GameUseResult,
  type GameUseTarget,
  type Player,
} from '#shared/game/playtest.ts'
import { previewPageUrl } from '#shared/preview/preview-page.ts'
import { textResult, type ToolDefinition, type ToolResult } from '../../tools/tool-definition.ts'
import { convertedActions, supportedActions } from './actions.ts'
import { catalogDefinition, pluginDefinition, webDefinition, type GameUseInput } from './definition.ts'
import { captureResult, playersResult, snapshotResult } from './results.ts'

const NO_ACTIONS = 'actions are required for act'
const UNEXPECTED = 'Unexpected game use response'

export type ResolveOpenTarget = (signal?: AbortSignal) => Promise<GameUseTarget>

interface GameUseOptions {
  /** Lists every operation that any runtime has. */
  catalog?: boolean
  /** The highest frame that a plugin's runtime captures. */
  maxFrame?: number
  /** Where recordings go. */
  projectId?: string
}

export function createGameUseTool(
  driver: GameUseDriver,
  resolveOpenTarget: ResolveOpenTarget,
  { catalog, maxFrame, projectId }: GameUseOptions = {},
): ToolDefinition {
  // Read when the tool is made, so the definition keeps describing the capabilities of that
  // moment, while execute looks at the driver again.
  const { capabilities } = driver
  const ownDefinition = () =>
    capabilities.runtime === 'web' ? webDefinition() : pluginDefinition(capabilities, maxFrame)
  return {
    name: 'game_use',
    label: 'Game Use',
    executionMode: 'sequential',
    ...(catalog ? catalogDefinition() : ownDefinition()),
    async execute(_callId, checked, signal) {
      const input = checked as GameUseInput
      // Comes first so that an unsupported operation fails before a target is resolved.
      requireOperation(driver, input.operation)
      // Held in a constant of its own so that the test for open narrows its type, which
      // sessionRequest relies on.
      const { operation } = input
      const request =
        operation === 'open'
          ? await openRequest(driver, input, resolveOpenTarget, signal)
          : await sessionRequest(driver, { ...input, operation }, projectId)
      return toolResult(request, await driver.request(request, signal))
    },
  }
}

/** The page that `relative` names in the preview at `base`, marked as a playtest like `base` itself. */
export function previewUrl(base: string, relative?: string): string {
  if (!relative) return base
  // A path such as `/level?n=2` stays on the preview's origin, but a full URL or a value that
  // starts with `//` can replace it, hence the origin check.
  const url = new URL(relative, base)
  if (url.origin !== new URL(base).origin)
    throw new Error('Playtest path must stay inside the current project preview')
  return previewPageUrl(url.href, 'playtest')
}

function requireOperation({ available, capabilities }: GameUseDriver, operation: GameUseOperation) {
  if (!available) throw new Error('Game use is not available in this environment')
  if (supportsGameUseOperation(capabilities, operation)) return
  // Names the observation that the runtime lacks where that is the cause; otherwise the message
  // falls back to the operation.
  const observation = neededObservation(operation)
  if (observation && !capabilities.observation.includes(observation)) {
    throw new Error(`Game runtime does not support ${observation} observation`)
  }
  throw new Error(`This project's game runtime does not support ${operation}`)
}

async function openRequest(
  { capabilities: { runtime } }: GameUseDriver,
  { path, viewport }: GameUseInput,
  resolveOpenTarget: ResolveOpenTarget,
  signal?: AbortSignal,
): Promise<GameUseRequest> {
  const target = await resolveOpenTarget(signal)
  // The resolver may finish in spite of an abort; stopping here keeps a cancelled call from
  // opening a session.
  if (signal?.aborted) throw abortError()
  if (target.runtime !== runtime) {
    throw new Error(`Game target runtime ${target.runtime} does not match adapter runtime ${runtime}`)
  }
  if (target.runtime === 'web') {
    const url = previewUrl(target.url, path)
    return { operation: 'open', target: { ...target, url }, viewport: viewport ?? DEFAULT_VIEWPORT }
  }
  if (path) throw new Error('path is only supported by the web game runtime')
  return { operation: 'open', target, viewport }
}

async function sessionRequest(
  driver: GameUseDriver,
  input: GameUseInput & { operation: Exclude<GameUseOperation, 'open'> },
  projectId?: string,
): Promise<GameUseRequest> {
  const { operation, frame, actions, samples } = input
  // A function, so that only operations on a single session demand the id: actTogether doesn't
  // call it.
  const session = () => {
    if (!input.sessionId) throw new Error(`sessionId is required for ${operation}`)
    return input.sessionId
  }
  switch (operation) {
    case 'actTogether':
      // An empty `samples` list is left out of the request, just like an absent one.
      return { operation, players: await checkedPlayers(driver, input), ...(samples?.length && { samples }) }
    case 'act': {
      const sessionId = session()
      if (!actions?.length) throw new Error(NO_ACTIONS)
      return { operation, sessionId, actions: supportedActions(driver, actions) }
    }
    case 'captureFrame':
      if (frame === undefined) throw new Error('frame is required for captureFrame')
      return { operation, sessionId: session(), frame }
    case 'recordStart':
      if (!projectId) throw new Error('Recording needs a project to keep it')
      return { operation, sessionId: session(), projectId }
    default:
      return { operation, sessionId: session() }
  }
}

/**
 * An absent list counts as empty and fails the range check. Players are checked in order and the
 * first bad one throws, so the driver gets either all players or none.
 */
async function checkedPlayers(driver: GameUseDriver, { players = [] }: GameUseInput) {
  if (players.length < ACT_TOGETHER_MIN_PLAYERS || players.length > ACT_TOGETHER_MAX_PLAYERS) {
    const range = `${ACT_TOGETHER_MIN_PLAYERS} to ${ACT_TOGETHER_MAX_PLAYERS}`
    throw new Error(`players are required for actTogether: ${range} open sessions`)
  }
  const checked: Player[] = []
  for (const [index, player] of players.entries()) {
    if (player.actions.length === 0) throw new Error(NO_ACTIONS)
    // Conversion has to come before the capability check, which expects actions of a valid shape.
    checked.push({
      sessionId: player.sessionId,
      actions: supportedActions(driver, await convertedActions(player, index)),
    })
  }
  return checked
}

function toolResult(request: GameUseRequest, result: GameUseResult): ToolResult {
  // Returns before the answer is compared, so a close that didn't throw counts as done.
  if (request.operation === 'close') return textResult(`Closed game session ${request.sessionId}`)
  // Inspect and act both answer with a snapshot, so either may stand in for the other: an act
  // answered as inspect passes, while a capture answered as inspect throws.
  const areInspections = [request, result].every(
    ({ operation }) => operation === 'inspect' || operation === 'act',
  )
  if (result.operation !== request.operation && !areInspections) throw new Error(UNEXPECTED)
  switch (result.operation) {
    case 'open':
    case 'inspect':
    case 'act':
      return snapshotResult(result.snapshot)
    case 'actTogether':
      return playersResult(result)
    case 'capture':
    case 'captureFrame':
      return captureResult(result.capture)
    case 'recordStart':
      return textResult(JSON.stringify(result))
    case 'recordStop':
      return textResult(`Saved the recording to the project: ${JSON.stringify(result.recording)}`)
    default:
      throw new Error(UNEXPECTED)
  }
}
