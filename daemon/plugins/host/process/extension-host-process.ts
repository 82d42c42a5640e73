/*
 * Runs plugins in a process of their own, on orders that arrive over the channel. Loading the
 * module starts it: the console is captured, the channel is listened to, and then `ready` goes
 * out. `receive` sorts messages by type: activations and deactivations run through `change` and
 * are tracked in `changes`, invocations run side by side with an abort controller in `calls` under
 * the message's id, and replies go to `requests`. `loaded` holds the plugins whose activation has
 * finished, and `leave` winds all of it down before the process exits.
 */
import { errorMessageWithCause } from '#shared/core/network-errors.ts'
import { shortened } from '#shared/core/text-start.ts'
import {
  EXTENSION_HOST_PROTOCOL_VERSION,
  HOST_MESSAGE_MAX_CHARS,
  HOST_PROGRESS_INTERVAL_MS,
  HOST_RESULT_MAX_BYTES,
  isProgressLink,
  type HostMessage,
  type HostPlugin,
  type Invocation,
  type ServiceMessage,
} from '#shared/plugins/host/extension-host-protocol.ts'
import { Channel } from './channel.ts'
import { EntryModules } from './entry-module.ts'
import { Activation, ignoringFailure, pluginContext, type CallContext } from './plugin-context.ts'
import { captureConsole, runningPlugin } from './running-plugin.ts'
import { ServiceRequests, STOPPING } from './service-requests.ts'

const CANCELLED = 'Plugin call cancelled'
const MEGABYTE = 1024 * 1024

const projectArgument = process.argv.indexOf('--project')
/**
 * Stays undefined without the flag, which `pluginContext` takes to mean a host outside any
 * project.
 */
const projectFolder = projectArgument === -1 ? undefined : (process.argv[projectArgument + 1] ?? '')
const channel = new Channel()
const requests = new ServiceRequests(channel)
const entries = new EntryModules()
const loaded = new Map<string, { activation: Activation; deactivate: unknown }>()
const calls = new Map<number, AbortController>()
/** Activations and deactivations in progress. */
const changes = new Set<Promise<void>>()

// Must come before any plugin is imported, so that printing from an entry's top level is already
// attributed to its plugin.
captureConsole(channel)
// As in any Node child with a channel. The service checks whatever is sent.
process.send = (message: unknown) => (channel.send(message as HostMessage), true)
channel.listen(receive, () => {
  // The service died, and its watcher is about to send SIGTERM. Cleanup may use the time until SIGKILL follows.
  process.on('SIGTERM', () => {})
  requests.disconnected()
  void leave()
})
channel.send({ type: 'ready', protocol: EXTENSION_HOST_PROTOCOL_VERSION })

function receive(message: ServiceMessage) {
  const { id } = message
  switch (message.type) {
    case 'activate':
      return change(id, message.plugin.id, () => activate(id, message.plugin))
    case 'deactivate':
      return change(id, message.plugin, async () => {
        await deactivate(message.plugin)
        channel.send({ type: 'result', id, value: null })
      })
    case 'invoke':
      return void invoke(id, message)
    case 'cancel':
      return calls.get(id)?.abort(new Error(CANCELLED))
    case 'stats': {
      const { rss, heapUsed } = process.memoryUsage()
      return channel.send({ type: 'stats', id, stats: { rss, heapUsed, plugins: [...loaded.keys()] } })
    }
    case 'shutdown':
      return void leave()
    case 'engine-reply':
    case 'browser-reply':
    case 'sessions-reply':
    case 'models-reply':
    case 'game-reply':
      return requests.answer(message)
  }
}

function change(id: number, plugin: string, work: () => Promise<void>) {
  // A failure turns into an `error` message under the request's id, so the tracked promise settles
  // normally and `leave` can wait for it. Running inside `runningPlugin` ties the console output
  // of the work to the plugin.
  const done = runningPlugin
    .run({ plugin }, work)
    .catch((error: unknown) => channel.send({ type: 'error', id, message: failureText(error) }))
    .finally(() => changes.delete(done))
  changes.add(done)
}

async function activate(id: number, plugin: HostPlugin) {
  if (requests.leaving) throw new Error(STOPPING)
  const startedAt = performance.now()
  // Checked before the old activation is taken down: an entry outside the plugin's folder fails
  // here and leaves the running activation untouched.
  const importEntry = entries.locate(plugin)
  await deactivate(plugin.id)

  const activation = new Activation(plugin)
  const module = await importEntry()
  if (typeof module.activate !== 'function') throw new Error('Plugin entry does not export activate()')
  try {
    await module.activate(pluginContext(activation, requests, projectFolder))
  } catch (error) {
    // An `activate` that fails halfway may have registered handlers, disposers or requests. The
    // activation never reaches `loaded`, so nothing else would clean it up.
    await activation.dispose()
    throw error
  }
  loaded.set(plugin.id, { activation, deactivate: module.deactivate })
  const { tool, command } = activation.handlers
  const ms = performance.now() - startedAt
  channel.send({ type: 'activated', id, tools: [...tool.keys()], commands: [...command.keys()], ms })
}

async function deactivate(pluginId: string) {
  const plugin = loaded.get(pluginId)
  if (!plugin) return
  // Removed before the cleanup is awaited, so new invocations find no handler, and a second
  // deactivation meanwhile returns at once instead of cleaning up twice.
  loaded.delete(pluginId)
  await plugin.activation.dispose()
  await ignoringFailure(() => typeof plugin.deactivate === 'function' && plugin.deactivate())
}

async function invoke(id: number, invocation: Invocation) {
  const { plugin, kind, name, input } = invocation
  const controller = new AbortController()
  const { signal } = controller
  calls.set(id, controller)
  try {
    const handler = loaded.get(plugin)?.activation.handlers[kind].get(name)
    if (!handler) throw new Error(`${plugin} has no ${kind} named ${name}`)
    const value = await runningPlugin.run(
      { plugin, signal },
      handler,
      input,
      callContext(id, invocation, signal),
    )
    const json = resultJson(value)
    // A handler may ignore its signal and return a value after all. The call still ends as
    // cancelled, with an `error` message that has `cancelled` set.
    if (signal.aborted) throw new Error(CANCELLED)
    // Put together by hand, so that the value is serialized only once.
    channel.sendJson(`{"type":"result","id":${id}${json === undefined ? '' : `,"value":${json}`}}`)
  } catch (error) {
    channel.send({ type: 'error', id, message: failureText(error), cancelled: signal.aborted })
  } finally {
    calls.delete(id)
  }
}

function callContext(
  id: number,
  { turn, build, configuration }: Invocation,
  signal: AbortSignal,
): CallContext {
  let lastSentAt = -Infinity
  return {
    signal,
    progress(message, options) {
      const url = isProgressLink(options?.url) ? options.url : undefined
      const now = performance.now()
      // Plain progress that comes too soon after the last message is dropped, not queued. One with
      // a valid link always goes out, since losing it would lose the link. The initial `-Infinity`
      // lets the first message through.
      if (url === undefined && now - lastSentAt < HOST_PROGRESS_INTERVAL_MS) return
      lastSentAt = now
      channel.send({ type: 'progress', id, message: shortened(String(message), HOST_MESSAGE_MAX_CHARS), url })
    },
    ...(turn !== undefined && { turn }),
    ...(build && { build: Object.freeze(build) }),
    configuration: Object.freeze(configuration ?? {}),
  }
}

function resultJson(value: unknown): string | undefined {
  // `JSON.stringify` gives undefined for undefined or a function, despite its declared type. That
  // counts as zero bytes, and the reply then has no `value` member.
  const json: string | undefined = JSON.stringify(value)
  const bytes = Buffer.byteLength(json ?? '')
  if (bytes <= HOST_RESULT_MAX_BYTES) return json
  // Rounding up keeps the message sensible: a result one byte over 5 MB is reported as 6 MB.
  throw new Error(
    `The result is ${Math.ceil(bytes / MEGABYTE)} MB; results are limited to ${HOST_RESULT_MAX_BYTES / MEGABYTE} MB`,
  )
}

/** Plugin code may throw anything, even a value that can't be made text. */
function failureText(error: unknown) {
  try {
    const message: unknown = errorMessageWithCause(error) || error
    return shortened(String(message), HOST_MESSAGE_MAX_CHARS)
  } catch {
    return 'Plugin error'
  }
}

async function leave() {
  // A shutdown message and the loss of the channel can both lead here. The flag lets the first one
  // do the work, and also makes later activations and requests that check it fail.
  if (requests.leaving) return
  requests.leaving = true
  for (const call of calls.values()) call.abort(new Error(STOPPING))
  requests.failOpenRequests()
  // Runs until the set is empty because a further change may be added while the earlier ones are
  // awaited. Plugins are unloaded afterwards, so that an activation just finishing is in `loaded`
  // by then.
  while (changes.size > 0) await Promise.all(changes)
  await Promise.all([...loaded.keys()].map((plugin) => runningPlugin.run({ plugin }, deactivate, plugin)))
  // Handlers that ended on the abort above get to send their answers.
  setImmediate(() => process.exit(0))
}
