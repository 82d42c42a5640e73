/*
 * Runs plugin code in the app's own scope, along two paths that share one host. A settings command
 * is admitted, run once, and may hand back configuration changes, which are checked before they
 * are saved. Plugins with `sessions` are held by a loop that `startPersistent` begins: each pass
 * drops outdated activations, then starts those that are due, and a failed start waits before its
 * next try. `refresh` removes what may no longer run, and `stopPersistent` ends the loop for good,
 * since nothing clears the stopped flag.
 */
import { asRecord, isRecord, ownEntry } from '#shared/core/record.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import {
  isPluginSettingsCommand,
  pluginSettingsView,
  readPluginSettingsStatus,
  SETTINGS_STATUS_COMMAND,
  type PluginSettingsStatus,
} from '#shared/plugins/plugin-settings.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { APP, type Admission, type GateNeeds, type Place } from './admission.ts'
import { unavailable } from './extension-host/index.ts'
import { APP_SCOPE } from './extension-host/served-requests.ts'

/**
 * Same scope as `APP`, but the flag makes the admission ask `settingsPlugin` instead of
 * `appPlugin`.
 */
const SETTINGS: Place = { ...APP, forSettings: true }
const SETTINGS_TIMEOUT = 10_000
const MAX_CHANGES = 100
const MAX_VALUE_LENGTH = 4096
const RECONCILE_DELAY = 2000
const MAX_RETRY_DELAY = 30_000

export type SettingsAnswer = PluginSettingsStatus & { configurationChanged?: true }
export type EveryProjectPlugins = () => Promise<PluginIndexEntry[]>

/** What runs in the app's own host: settings actions, and the plugins with `sessions`, which are kept activated. */
export class AppActivations {
  #needs: GateNeeds
  #admission: Admission
  /** Per plugin, the fingerprint with which its settings last ran it. */
  #settingsFingerprints = new Map<string, string>()
  #list: EveryProjectPlugins | undefined
  /**
   * An activation counts as current only while both its fingerprint and the host's generation
   * still match. `release` gives up the hold on it.
   */
  #persistent = new Map<
    string,
    { fingerprint: string; generation: number | undefined; release: () => void }
  >()
  #retries = new Map<string, { failures: number; notBefore: number }>()
  #reconciles = new KeyedQueue()
  #timer: NodeJS.Timeout | undefined
  #isStopped = false

  constructor(needs: GateNeeds, admission: Admission) {
    this.#needs = needs
    this.#admission = admission
  }

  get isStopped(): boolean {
    return this.#isStopped
  }

  async runSettingsCommand(id: string, command: string, locale: string | undefined): Promise<SettingsAnswer> {
    const entry = await this.#admission.ready(SETTINGS, id)
    const { manifest } = entry
    // Fingerprint and values are both taken before the command runs. The first shows afterwards
    // whether anything changed meanwhile; the second lets `configure` refuse to overwrite newer
    // values.
    const fingerprint = this.#admission.fingerprint(entry)
    const expected = this.#needs.configuration(entry)
    const view = pluginSettingsView(manifest)
    if (!view || !isPluginSettingsCommand(manifest, command))
      throw unavailable(`${id} does not declare that settings action`)
    const run = manifest.contributes?.commands?.find((declared) => declared.id === command)?.run
    if (!run || !('native' in run) || run.changesFiles !== false || run.build)
      throw unavailable('Settings actions must be native commands without project file changes or builds')

    // The action needs an activation that began with the current settings. The reconcile sees to a persistent one.
    const earlier = this.#settingsFingerprints.get(id) ?? fingerprint
    // On a plugin's first command `earlier` equals the current fingerprint, so nothing is
    // deactivated. A view with a `connection` keeps its activation even when the settings differ.
    if (earlier !== fingerprint && !view.connection) await this.#needs.hosts.deactivate(APP_SCOPE, id)
    this.#settingsFingerprints.set(id, fingerprint)

    const input = { locale: locale === 'zh-CN' ? locale : 'en' }
    const value = await this.#admission.invoke(SETTINGS, entry, {
      command: run.native,
      input,
      timeoutMs: SETTINGS_TIMEOUT,
    })
    // Asks for admission again, so an answer is also discarded when the plugin was turned off
    // during the call.
    if (this.#admission.fingerprint(await this.#admission.allowed(SETTINGS, id)) !== fingerprint)
      throw unavailable('Plugin settings changed during the request')
    const status = readPluginSettingsStatus(value, view)
    const { configuration: changes } = asRecord(value)
    if (changes === undefined) return status

    // The status command may only report. A change it returns is refused, even a valid one.
    if (command === SETTINGS_STATUS_COMMAND || !isRecord(changes))
      throw unavailable('Configuration changes require an explicit settings action')
    if (!areAllowedChanges(changes, entry, view.fields))
      throw unavailable('Invalid settings configuration changes')
    await this.#needs.configure(id, changes, expected)
    return { ...status, configurationChanged: true }
  }

  /** Turns off what may no longer run in the app's host. */
  async refresh(): Promise<void> {
    const { hosts } = this.#needs
    await Promise.all(
      [...hosts.active(APP_SCOPE)].map(async ([id, { version }]) => {
        if (await this.#mayStay(id, version)) return
        this.#settingsFingerprints.delete(id)
        await hosts.deactivate(APP_SCOPE, id)
        // Its timers and servers would go on. The reconcile activates the others again.
        if (!(await this.#needs.settingsPlugin(id))) await hosts.stop(APP_SCOPE)
      }),
    )
  }

  /** A failure is ignored: a damaged plugin store must not keep the application from opening. */
  async startPersistent(list: EveryProjectPlugins): Promise<void> {
    if (this.#isStopped || this.#list) return
    this.#list = list
    await this.#keepReconciling()
  }

  async stopPersistent(): Promise<void> {
    // The flag goes first, so that a pass under way starts nothing more and schedules no
    // successor. Waiting for the queue before releasing keeps such a pass from altering the map
    // during the loop.
    this.#isStopped = true
    clearTimeout(this.#timer)
    await this.#reconciles.idle()
    for (const { release } of this.#persistent.values()) release()
    this.#persistent.clear()
    await this.#needs.hosts.stop(APP_SCOPE)
  }

  /** Brings the persistent activations in line with the list. */
  reconcile(): Promise<void> {
    return this.#reconciles.run(APP_SCOPE, async () => {
      if (!this.#list || this.#isStopped) return
      const listed = (await this.#list()).filter(({ manifest }) => manifest.capabilities?.sessions === true)
      // Dropping comes first because `#isDue` passes over whatever is still in `#persistent`; an
      // outdated plugin can thus start again in the same pass.
      await this.#dropOutdated(listed)
      for (const { id } of listed) if (this.#isDue(id)) await this.#activate(id)
      for (const id of this.#retries.keys())
        if (!listed.some((entry) => entry.id === id)) this.#retries.delete(id)
    })
  }

  async #keepReconciling() {
    // A failed pass must not end the loop. The next one is timed from the end of this one, and the
    // unreferenced timer doesn't keep the process alive.
    await this.reconcile().catch(() => {})
    if (!this.#isStopped)
      this.#timer = setTimeout(() => void this.#keepReconciling(), RECONCILE_DELAY).unref()
  }

  /** What a per-project plugin's settings started survives every change but its own. */
  async #mayStay(id: string, version: string) {
    // For a plugin allowed in the app, the version alone decides. One allowed only for its
    // settings must also have the fingerprint of its last settings command; without a stored one
    // it can't stay. A failed lookup counts as not allowed.
    const app = await this.#needs.appPlugin(id).catch(() => undefined)
    if (app) return app.version === version
    const entry = await this.#needs.settingsPlugin(id).catch(() => undefined)
    return (
      entry?.version === version && this.#admission.fingerprint(entry) === this.#settingsFingerprints.get(id)
    )
  }

  async #dropOutdated(listed: PluginIndexEntry[]) {
    const { hosts } = this.#needs
    for (const [id, { fingerprint, generation, release }] of this.#persistent) {
      const entry = listed.find((wanted) => wanted.id === id)
      const isCurrent = entry && this.#admission.fingerprint(entry) === fingerprint
      // One that was turned off and on again while it started isn't loaded.
      const isLoaded = generation === hosts.generation(APP_SCOPE) && hosts.active(APP_SCOPE).get(id)?.loaded
      if (isCurrent && isLoaded) continue
      release()
      this.#persistent.delete(id)
      await hosts.deactivate(APP_SCOPE, id)
    }
  }

  #isDue(id: string) {
    if (this.#isStopped || this.#persistent.has(id) || this.#needs.hosts.quarantined(id)) return false
    return (this.#retries.get(id)?.notBefore ?? 0) <= Date.now()
  }

  async #activate(id: string) {
    const { hosts } = this.#needs
    try {
      const entry = await this.#admission.ready(APP, id)
      const fingerprint = this.#admission.fingerprint(entry)
      const release = await hosts.activate(this.#admission.placement(APP, entry))
      if (this.#isStopped) return release()
      // The generation is read once the activation is done. If the host's generation changes
      // later, the next pass sees the mismatch and starts the plugin anew.
      this.#persistent.set(id, { fingerprint, generation: hosts.generation(APP_SCOPE), release })
      this.#retries.delete(id)
    } catch {
      // The host manager has logged why.
      const failures = (this.#retries.get(id)?.failures ?? 0) + 1
      // The wait doubles with each failure in a row: 4, 8 and 16 seconds, then 30, since the
      // fourth would be 32.
      const delay = Math.min(MAX_RETRY_DELAY, RECONCILE_DELAY * 2 ** failures)
      this.#retries.set(id, { failures, notBefore: Date.now() + delay })
    }
  }
}

function areAllowedChanges(
  changes: Record<string, unknown>,
  { manifest }: PluginIndexEntry,
  shown: string[],
): changes is Record<string, string | boolean | null> {
  // A field must be one the settings view shows, and a secret one also needs the `secrets`
  // capability. Numbers and objects are refused; a string of 4096 characters passes, one of 4097
  // doesn't.
  const isAllowed = ([field, value]: [string, unknown]) =>
    shown.includes(field) &&
    (ownEntry(manifest.configuration, field)?.type !== 'secret' || manifest.capabilities?.secrets === true) &&
    (value === null ||
      typeof value === 'boolean' ||
      (typeof value === 'string' && value.length <= MAX_VALUE_LENGTH))
  // The changes stand or fall together: one bad field, an empty object or a 101st entry refuses
  // them all.
  const entries = Object.entries(changes)
  return entries.length > 0 && entries.length <= MAX_CHANGES && entries.every(isAllowed)
}
