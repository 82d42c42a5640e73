/**
 * Builds the messages that the tuning panel offers to the chat's agent. Each one states its task
 * and includes the same guide to the file's place, its format and the function that the game must
 * define, so a change to that contract is made once.
 */
const TUNING_FILE_GUIDE = [
  'The file is public/tuning.json when the project has a public folder, otherwise tuning.json.',
  'Its format is { "schemaVersion": 1, "values": [{ "id": "player.jumpHeight", "label": "<short name in the language this person uses>", "value": 420, "min": 100, "max": 800, "step": 10 }] }; a value of true or false makes a toggle and needs no range.',
  'The game reads it with fetch, not import, and defines window.__BRIVALTO_TUNING__ = { set(id, value) { ... } } so a new value takes effect at once, without restarting.',
  'Use the game-tuning skill when it is available.',
].join(' ')

export const TUNING_SET_UP_PROMPT = `Make this game tunable from the Tune panel: move the 5 to 10 constants that most shape how it plays into its tuning file. ${TUNING_FILE_GUIDE}`

export const TUNING_ADD_MORE_PROMPT = `Add more of this game's constants to its tuning file, choosing the ones that most shape how it plays and keeping the current values. ${TUNING_FILE_GUIDE}`

export const TUNING_CONNECT_PROMPT = `This game has a tuning file, but the running game isn't listening for new values. Connect it. ${TUNING_FILE_GUIDE} If the page has a Content-Security-Policy that blocks the preview's script, say so.`

/**
 * The error is followed directly by the next sentence, so it reads well only if it ends with its
 * own full stop.
 */
export function tuningFixPrompt(file: string, error: string): string {
  return `${file} can't be used as this game's tuning file: ${error} Fix it. ${TUNING_FILE_GUIDE}`
}
