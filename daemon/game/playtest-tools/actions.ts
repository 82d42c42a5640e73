/*
 * Checks player actions before they reach a runtime, first against the shared schema and then
 * against what the driver can do. Input from plugins must match the schema as it stands, while one
 * player's actions from the tool are converted first, and the caller then passes them to
 * supportedActions itself. A bad action throws, so a list is returned whole or not at all.
 */
import { jsonCheck } from '#shared/core/json-check.ts'
import { webActions, type PlaytestAction } from '#shared/game/playtest-actions.ts'
import type { GameInput, GameObservation, GameUseDriver } from '#shared/game/playtest.ts'

const MAX_PROBLEMS = 5
const checkActions = jsonCheck(webActions)

type Driver = Pick<GameUseDriver, 'capabilities'>

/** For actions that come from outside the tool, such as a plugin's. Nothing is converted. */
export function checkedActions(driver: Driver, actions: unknown): PlaytestAction[] {
  const { value } = checkActions(actions)
  if (!value) throw new Error('act takes 1 to 20 actions of the kinds game_use takes')
  return supportedActions(driver, value)
}

/** One player's actions, converted as the agent framework converts a tool's arguments: "100" becomes 100. */
export async function convertedActions(
  { sessionId, actions }: { sessionId: string; actions: unknown[] },
  index: number,
) {
  const { Convert, Errors } = await import('typebox/value')
  // Works on a clone so that conversion can't change the caller's arguments.
  const converted = Convert(webActions, structuredClone(actions))
  const { value } = checkActions(converted)
  if (value) return value
  // For the second player, index 1, a fault at `/0/x` is reported as `/players/1/actions/0/x`, a
  // path into the whole tool input.
  const problems = Errors(webActions, converted)
    .slice(0, MAX_PROBLEMS)
    .map(({ instancePath, message }) => `/players/${index}/actions${instancePath} ${message}`)
  throw new Error(`Invalid actions for player ${sessionId}: ${problems.join('; ')}`)
}

export function supportedActions({ capabilities }: Driver, actions: PlaytestAction[]): PlaytestAction[] {
  for (const action of actions) {
    // Both sides must agree: `step` without a value gives false against true, and `reset` with a
    // value gives true against false, so both throw.
    if (action.type === 'bridge' && (action.method === 'reset') !== (action.value === undefined))
      throw new Error('The bridge methods setSeed and step need a value, and reset takes none')
    const { input, observation } = actionCapabilities(action)
    if (input && !capabilities.input.includes(input)) {
      throw new Error(`Game runtime does not support ${input} input for ${action.type}`)
    }
    if (observation && !capabilities.observation.includes(observation)) {
      throw new Error(`Game runtime does not support ${observation} observation for ${action.type}`)
    }
  }
  return actions
}

function actionCapabilities(action: PlaytestAction): { input?: GameInput; observation?: GameObservation } {
  switch (action.type) {
    case 'click':
      // A click at coordinates needs pointer input alone; any other target takes DOM observation
      // as well.
      return { input: 'pointer', observation: 'x' in action.target ? undefined : 'dom' }
    case 'type':
      return { input: 'text', observation: 'dom' }
    case 'press':
      return { input: 'keyboard' }
    case 'touch':
    case 'resize':
      return { input: action.type }
    default:
      return {}
  }
}
