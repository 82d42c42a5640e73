import { connect } from './connection.js'
import { separateCookies } from './cookies.js'
import { reportErrors } from './errors.js'
import { limitFrame } from './frame-limits.js'
import { createGamepadKeys } from './gamepad.js'
import { followHistory } from './history.js'
import { createPicker } from './picking.js'
import { createTuning } from './tuning.js'

/** `page`: endpoint, bridgePath, client, source, the reload revision, the messages for the window around a page that is left or runs on, the key that leaves the game, and the maximum length of an error text. */
export function startBridge(page) {
  const connection = connect(page)
  const { send } = connection
  const report = (kind, error, script) =>
    send({ type: 'diagnostic', diagnostic: { kind, message: errorText(error, page.limit), script } })

  separateCookies()
  limitFrame(page)
  followHistory(page, send)

  const picker = createPicker((pick) => void send({ type: 'pick', pick }))
  const tuning = createTuning(send, report)
  const gamepadKeys = createGamepadKeys()
  const listener = {
    opened: tuning.forgetConnection,
    changed({ pick, tuning: values, inputMap }) {
      if (typeof pick === 'boolean') picker.set(pick)
      if (values) tuning.want(values)
      if (inputMap !== undefined) gamepadKeys.use(inputMap)
    },
  }
  connection.follow(listener, window)
  reportErrors(page, report, () => void send({ type: 'diagnostic', diagnostic: null }))
}

function errorText(error, limit) {
  const { message, stack } = Object(error)
  // Some browsers, and Vite, keep the message out of the stack.
  const isPartial = message && stack && !stack.includes(message)
  const text = isPartial ? `${message}\n${stack}` : stack || message || error || 'Unknown preview error'
  return String(text).slice(0, limit)
}
