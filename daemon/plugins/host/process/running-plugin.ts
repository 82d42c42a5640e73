import { AsyncLocalStorage } from 'node:async_hooks'
import { format } from 'node:util'
import { shortened } from '#shared/core/text-start.ts'
import { HOST_MESSAGE_MAX_CHARS } from '#shared/plugins/host/extension-host-protocol.ts'
import type { Channel } from './channel.ts'

/** Whose code runs, and for which call. Timers and promises inherit it. */
export const runningPlugin = new AsyncLocalStorage<{ plugin: string; signal?: AbortSignal }>()

const LEVELS = [
  ['log', 'info'],
  ['info', 'info'],
  ['debug', 'info'],
  ['warn', 'warn'],
  ['error', 'error'],
] as const

/** Sends what a plugin's code prints to that plugin's log. */
export function captureConsole(channel: Channel) {
  for (const [method, level] of LEVELS) {
    const print = console[method].bind(console)
    console[method] = (...values: unknown[]) => {
      const plugin = runningPlugin.getStore()?.plugin
      if (plugin === undefined || !channel.connected) return print(...values)
      channel.send({ type: 'log', plugin, level, text: shortened(formatted(values), HOST_MESSAGE_MAX_CHARS) })
    }
  }
  // An error that nothing catches ends the process. Node prints it, but not where the plugin's author looks.
  process.on('uncaughtExceptionMonitor', (error) => {
    if (runningPlugin.getStore()) console.error('Uncaught', error)
  })
}

function formatted(values: unknown[]) {
  try {
    return format(...values)
  } catch {
    return "(a value that couldn't be printed)"
  }
}
