import type { PluginUiHandshake } from '#shared/plugins/pages/protocol.ts'
import type { Host } from '../../index.js'
import { Session } from './assistant-session.ts'
import type { Channel } from './channel.ts'

export function createHost(channel: Channel, { plugin, locale, opened }: PluginUiHandshake): Host {
  const request = channel.request.bind(channel)
  const change = inOrder(channel)
  let calls = 0
  const newCall = () => `call-${calls++}`

  const host: Host = {
    plugin,
    locale,
    opened,
    request,
    on: channel.on.bind(channel),
    theme: { get: () => request('theme.get') },
    project: { info: () => request('project.info') },
    storage: {
      get: (key) => request('storage.get', { key }),
      set: (key, value) => request('storage.set', { key, value: value ?? null }),
    },
    selection: { get: () => request('selection.get') },
    composer: { fill: (content) => request('composer.fill', content) },
    context: { set: (context) => request('context.set', context), clear: () => request('context.set') },
    commands: { run: (command, input) => request('command.run', { command, input }) },
    ui: {
      toast: (message, options) => request('ui.toast', { ...options, message }),
      confirm: (question) => request('ui.confirm', question),
    },
    files: {
      list: (path, options) => request('files.list', { ...options, path: path || undefined }),
      read: (path) => request('files.read', { path }),
      // Text in a request counts toward its size limit; a Blob doesn't.
      write: (path, data) =>
        change('files.write', { path, data: typeof data === 'string' ? new Blob([data]) : data }),
      createFolder: (path) => change('files.createFolder', { path }),
      move: (from, to) => change('files.move', { from, to }),
      delete: (path) => change('files.delete', { path }),
    },
    modules: projectModules(channel),
    history: { list: (options) => request('history.list', options) },
    usage: { get: () => request('usage.get') },
    net: { fetch: (url, options) => request('net.fetch', { ...options, url }) },
    browser: { open: (url) => request('browser.open', { url }) },
    panels: { open: (panel, state) => request('panel.open', { panel, state }) },
    models: {
      list: () => request('models.list'),
      complete: (asked, { signal } = {}) =>
        cancellable(channel, 'models.complete', { ...asked, call: newCall() }, signal),
    },
    assistant: {
      session: (options) => new Session(host, options),
      async run(asked, options) {
        const call = newCall()
        const unsubscribe = channel.on(
          'assistant',
          (event) => event.call === call && options?.onEvent?.(event),
        )
        try {
          return await cancellable(channel, 'assistant.run', { ...asked, call }, options?.signal)
        } finally {
          unsubscribe()
        }
      },
      history: () => request('assistant.history'),
      clear: () => request('assistant.clear'),
    },
    media: {
      models: (media, options) => request('media.models', { ...options, media }),
      generate: (asked, { signal } = {}) =>
        cancellable(channel, 'media.generate', { ...asked, call: newCall() }, signal),
    },
    assets: { add: (file) => request('assets.add', file) },
    tools: { handle: (name, handler) => channel.tools.handle(name, handler) },
  }
  return host
}

/** The window serves requests at the same time, so two quick saves could land in either order. */
function inOrder(channel: Channel) {
  let last: Promise<unknown> = Promise.resolve()
  return <Result>(method: string, params: object) => {
    const result = last.then(() => channel.request<Result>(method, params))
    last = result.catch(() => {})
    // A promise of its own, so that a failure which the page doesn't handle is still reported.
    return result.then()
  }
}

const CANCELS = {
  'models.complete': 'models.cancel',
  'assistant.run': 'models.cancel',
  'media.generate': 'media.cancel',
}

async function cancellable<Result>(
  channel: Channel,
  method: keyof typeof CANCELS,
  params: { call: string },
  signal: AbortSignal | undefined,
) {
  signal?.throwIfAborted()
  // A refused cancel means that the call itself was refused.
  const cancel = () => void channel.request(CANCELS[method], { call: params.call }).catch(() => {})
  signal?.addEventListener('abort', cancel)
  try {
    return await channel.request<Result>(method, params)
  } catch (error) {
    throw signal?.aborted ? signal.reason : error
  } finally {
    signal?.removeEventListener('abort', cancel)
  }
}

/** A document keeps each module for good, and each failed import too, so both are tried again under a new address. */
function projectModules(channel: Channel): Host['modules'] {
  const token = new URLSearchParams(location.search).get('modules')
  let revision = 0
  const failures = new Map<string, number>()
  channel.on('files', () => {
    revision++
    failures.clear()
  })
  return {
    async import(path) {
      if (!token)
        throw new Error(
          "This page can't import the project's modules. It needs ui.projectModules and the project.files capability.",
        )
      const file = path.replace(/^\.\//, '').split('/').map(encodeURIComponent).join('/')
      const failed = failures.get(file) ?? 0
      return import(`/_modules/${token}/${revision}-${failed}/${file}`).catch((error: unknown) => {
        failures.set(file, failed + 1)
        throw error
      })
    },
  }
}
