import type { DesktopBridge } from './bridge.ts'
import type { BridgeAnswers, BridgeMessages, MessageChannel, RequestChannel } from './channels.ts'

/** What the shell tells the interface's page, and no other, before the page's scripts run. */
export interface BridgeFacts {
  url: string
  token: string
  platform: string
  integratedTitleBar: boolean
  /** The channels that have a handler. */
  channels: RequestChannel[]
}

/** A platform's way between the page and the shell. */
export interface BridgeTransport {
  invoke(channel: RequestChannel, args: unknown[]): Promise<unknown>
  listen(channel: MessageChannel, listener: (...data: unknown[]) => void): () => void
  zoom?: { get(): number; set(factor: number): void }
  pathForFile?: (file: File) => string
}

/**
 * Makes `brivaltoDesktop`. A member exists when its channel has a handler, a group when its leading channel has one.
 * The Chromium platform sends this function to the page as text, so it must use nothing outside itself.
 */
export function createBridge(facts: BridgeFacts | null, transport: BridgeTransport): DesktopBridge {
  if (!facts?.url || !facts.token) throw new Error('Missing desktop runtime')
  const { channels } = facts
  const { zoom, pathForFile } = transport

  const call = <Channel extends RequestChannel>(channel: Channel, ...args: unknown[]) =>
    transport.invoke(channel, args) as Promise<BridgeAnswers[Channel]>
  const request =
    <Channel extends RequestChannel>(channel: Channel) =>
    (...args: unknown[]) =>
      call(channel, ...args)
  const on =
    <Channel extends MessageChannel>(channel: Channel) =>
    (listener: (...data: BridgeMessages[Channel]) => void) =>
      transport.listen(channel, (...data) => listener(...(data as BridgeMessages[Channel])))
  const given = <Member>(channel: RequestChannel, member: Member) =>
    channels.includes(channel) ? member : undefined
  const optional = <Channel extends RequestChannel>(channel: Channel) => given(channel, request(channel))
  const tabAction = (action: string) => (projectId: string, tabId: string) =>
    call('brivalto:browser-tab', projectId, tabId, action)

  const savers = new Set<{ save: () => Promise<void> }>()
  on('brivalto:prepare-close')((id) => {
    const reply = (error?: string) => call('brivalto:ready-to-close', id, error)
    // An interface that isn't up yet, or never came up, has nothing to save and must not hold its window open.
    if (savers.size === 0) void reply()
    for (const { save } of savers) {
      void Promise.resolve()
        .then(() => save())
        .then(
          () => reply(),
          // Across Electron's context bridge an error is no instance of this world's Error.
          (error?: { message?: unknown }) =>
            reply(typeof error?.message === 'string' ? error.message : String(error as unknown)),
        )
    }
  })

  const bridge: DesktopBridge = {
    platform: facts.platform,
    integratedTitleBar: facts.integratedTitleBar,
    runtime: { daemonUrl: facts.url, token: facts.token },
    setAppearance: optional('brivalto:set-appearance'),
    readUsageData: optional('brivalto:read-usage-data'),
    updateUsageData: optional('brivalto:update-usage-data'),
    onUsageDataChanged: (listener) => void on('brivalto:usage-data-changed')(listener),
    restartApp: optional('brivalto:restart-app'),
    setKeepAwake: optional('brivalto:set-keep-awake'),
    focusWindow: optional('brivalto:focus-window'),
    onPrepareClose(save) {
      const saver = { save }
      savers.add(saver)
      return () => void savers.delete(saver)
    },
    onCancelClose: (listener) => on('brivalto:cancel-close')((_id, error) => listener(error)),
    openExternal: optional('brivalto:open-auth-url'),
    allowLibraryEmbed: optional('brivalto:library-embed'),
    openProjectFile: given(
      'brivalto:open-project-file',
      (projectId: string, path: string, mode: string = 'default') =>
        call('brivalto:open-project-file', projectId, path, mode),
    ),
    installedEditors: optional('brivalto:installed-editors'),
    browsePluginDirectory: optional('brivalto:browse-plugin-directory'),
    browseAccountDirectory: optional('brivalto:browse-account-directory'),
    revealPluginSkill: optional('brivalto:reveal-plugin-skill'),
    revealSkill: optional('brivalto:reveal-skill'),
    selectPluginDirectory: optional('brivalto:select-plugin-directory'),
    selectProjectDirectory: optional('brivalto:select-project-directory'),
    pathForFile,
    removeProject: optional('brivalto:remove-project'),
    openLogsDirectory: optional('brivalto:open-logs-directory'),
    exportDiagnostics: optional('brivalto:export-diagnostics'),
    saveServiceDownload: optional('brivalto:save-service-download'),
    capturePage: optional('brivalto:capture-page'),
    runtimeService: given('brivalto:runtime-state', {
      state: request('brivalto:runtime-state'),
      restart: (options?: { safeMode?: boolean }) =>
        call('brivalto:restart-runtime', { safeMode: options?.safeMode === true }),
      onState: on('brivalto:runtime-state'),
    }),
    zoom: zoom && {
      get: () => zoom.get(),
      set(factor) {
        if (Number.isFinite(factor) && factor >= 0.5 && factor <= 3) zoom.set(factor)
      },
    },
    backgroundRunning: ['darwin', 'win32'].includes(facts.platform)
      ? given('brivalto:background-running', {
          get: () => call('brivalto:background-running'),
          set: request('brivalto:background-running'),
        })
      : undefined,
    gpuFallback: given('brivalto:gpu-fallback', {
      get: () => call('brivalto:gpu-fallback'),
      set: request('brivalto:gpu-fallback'),
    }),
    windowMenu: given('brivalto:set-application-menu-labels', {
      setLabels: request('brivalto:set-application-menu-labels'),
    }),
    windowControls: given('brivalto:window-control', {
      minimize: () => call('brivalto:window-control', 'minimize'),
      toggleMaximize: () => call('brivalto:window-control', 'toggle-maximize'),
      close: () => call('brivalto:window-control', 'close'),
      state: request('brivalto:window-state'),
      onState: on('brivalto:window-state'),
    }),
    clipboard: given('brivalto:clipboard-files', {
      files: request('brivalto:clipboard-files'),
      paste: request('brivalto:paste-native'),
    }),
    communityGameWindow: given('brivalto:community-game-window', {
      open: (gameId: string, url: string, title: string) =>
        call('brivalto:community-game-window', 'open', gameId, url, title),
      isOpen: (gameId: string) => call('brivalto:community-game-window', 'isOpen', gameId),
      close: (gameId: string) => call('brivalto:community-game-window', 'close', gameId),
      onChange: on('brivalto:community-game-window-changed'),
    }),
    webGamePlayer: given('brivalto:open-web-game-player', {
      open: request('brivalto:open-web-game-player'),
      state: request('brivalto:web-game-player-state'),
      close: request('brivalto:close-web-game-player'),
      refresh: (projectId: string, reload = false) =>
        call('brivalto:refresh-web-game-player', projectId, reload),
      setFilter: optional('brivalto:filter-web-game-player'),
      onState: on('brivalto:web-game-player-state'),
      preview: given('brivalto:attach-web-game-preview', {
        attach: request('brivalto:attach-web-game-preview'),
        layout: request('brivalto:layout-web-game-preview'),
        detach: request('brivalto:detach-web-game-preview'),
        capture: request('brivalto:capture-web-game-preview'),
      }),
      recording: given('brivalto:start-game-recording', {
        start: request('brivalto:start-game-recording'),
        stop: request('brivalto:stop-game-recording'),
        save: request('brivalto:save-game-recording'),
        state: request('brivalto:game-recording-state'),
        onState: on('brivalto:game-recording-state'),
      }),
    }),
    browser: given('brivalto:attach-browser', {
      attach: request('brivalto:attach-browser'),
      layout: request('brivalto:layout-browser'),
      ready: request('brivalto:browser-ready'),
      detach: request('brivalto:detach-browser'),
      capture: request('brivalto:capture-browser'),
      clearData: request('brivalto:clear-browser-data'),
      open: request('brivalto:browser-open'),
      navigate: (projectId: string, tabId: string, url: string) =>
        call('brivalto:browser-tab', projectId, tabId, 'navigate', url),
      select: tabAction('select'),
      close: tabAction('close'),
      back: tabAction('back'),
      forward: tabAction('forward'),
      reload: (projectId: string, tabId: string, stop?: boolean) =>
        call('brivalto:browser-tab', projectId, tabId, 'reload', stop === true),
      onState: on('brivalto:browser-state'),
      onCommand: on('brivalto:browser-command'),
      screen: given('brivalto:browser-input', {
        send: request('brivalto:browser-input'),
        onMessage: on('brivalto:browser-screen'),
      }),
    }),
    agentPlaytests: given('brivalto:agent-playtest-state', {
      state: request('brivalto:agent-playtest-state'),
      setVisible: request('brivalto:set-agent-playtest-visible'),
      onState: on('brivalto:agent-playtest-state'),
    }),
    notifications: given('brivalto:notification-preferences', {
      setPreferences: request('brivalto:notification-preferences'),
      setView: request('brivalto:notification-view'),
      markResultRead: request('brivalto:notification-result-read'),
      takeTarget: request('brivalto:take-notification-target'),
      permission: request('brivalto:notification-permission'),
      requestPermission: request('brivalto:request-notification-permission'),
      promptSent: request('brivalto:notification-prompt-sent'),
      openSettings: request('brivalto:open-notification-settings'),
      onTarget: on('brivalto:notification-target'),
    }),
    updates: given('brivalto:update-state', {
      state: request('brivalto:update-state'),
      check: request('brivalto:check-for-update'),
      download: request('brivalto:download-update'),
      install: request('brivalto:install-update'),
      setAutomatic: request('brivalto:set-automatic-updates'),
      onState: on('brivalto:update-state'),
    }),
    auth: given('brivalto:auth-callback-url', {
      callbackUrl: request('brivalto:auth-callback-url'),
      cancel: request('brivalto:cancel-auth'),
      openUrl: request('brivalto:open-auth-url'),
      takeCallback: request('brivalto:take-auth-callback'),
      onCallback: on('brivalto:auth-callback'),
    }),
  }

  const seal = <Group extends object>(group: Group): Group => {
    for (const [name, member] of Object.entries(group) as [string, unknown][]) {
      if (member === undefined) Reflect.deleteProperty(group, name)
      else if (typeof member === 'object') seal(member!)
    }
    return Object.freeze(group)
  }
  return seal(bridge)
}
