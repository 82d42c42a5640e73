/*
 * Edits the proxy settings, tests them and reports what is in force. Two versions live side by
 * side: `state` is the last answer from the requests, and `form` is what the person is editing.
 * Comparing them tells whether there is something to save. Saving and detecting pass their answer
 * up through `onState`, which stores it as the read data and sends it back down as `state`. One
 * shared action runs the work, so the form is locked while any of it is under way.
 */
import { useState, type SyntheticEvent } from 'react'
import type {
  NetworkProxy,
  NetworkSettings,
  NetworkState,
  NetworkTestResult,
} from '#shared/core/network-settings.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { knownErrorText } from '../../client/known-errors.ts'
import {
  detectNetworkSettings,
  getNetworkSettings,
  setNetworkSettings,
  testNetworkSettings,
} from '../../client/requests/settings.ts'
import { useAction, type Action } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { Field, TextInput } from '../../ui/kit/fields.tsx'
import { Fieldset } from '../../ui/kit/fieldset.tsx'
import { FormFooter } from '../parts/form-footer.tsx'
import {
  SettingsError,
  SettingsGroup,
  SettingsLoading,
  SettingsNote,
  SettingsReadError,
  SettingsRow,
} from '../parts/settings-layout.tsx'
import '../../widgets/providers/texts.ts'
import '../texts.ts'
import './texts.ts'

export function NetworkSection() {
  const { data, error, set } = useRead(['network-settings'], getNetworkSettings)
  // Data is checked before the error, so a later read that fails leaves the editor mounted and the
  // typed values intact. The error is then shown in the form's footer.
  if (data) return <NetworkEditor state={data} readError={error} onState={set} />
  return error ? <SettingsReadError error={error} /> : <SettingsLoading label={t('network.loading')} />
}

interface NetworkEditorProps {
  state: NetworkState
  readError: string | undefined
  /**
   * Stores a new answer in the section above, from where it returns as `state`.
   */
  onState: (state: NetworkState) => void
}

/** The form starts from the first answer; a later read never replaces what the person has typed. */
function NetworkEditor({ state, readError, onState }: NetworkEditorProps) {
  // `useState` takes its argument on the first render only, so after that the form changes just
  // through `edit` and `save`.
  const [form, setForm] = useState(state.settings)
  const [isJustSaved, setJustSaved] = useState(false)
  const [result, setResult] = useState<NetworkTestResult>()
  const action = useAction()
  // Compares contents, so typing a value and then putting the old one back counts as unchanged.
  const isChanged = !sameJson(form, state.settings)
  // An address of nothing but spaces counts as missing. This blocks both testing and saving, and
  // applies to manual mode alone.
  const lacksAddress = form.mode === 'manual' && form.proxyUrl.trim() === ''
  // Looks at the saved mode, not the one in the form: after switching to automatic the button
  // appears once that is saved. It is also left out when the proxy comes from the environment.
  const canDetect =
    state.systemProxyAvailable && state.detected.source !== 'environment' && state.settings.mode === 'auto'

  // The saved note, the test result and the error describe the form as it was, so they go as soon
  // as a field changes.
  const edit = (change: Partial<NetworkSettings>) => {
    setForm({ ...form, ...change })
    setJustSaved(false)
    setResult(undefined)
    action.clearError()
  }
  // Without `preventDefault` the browser would submit the form itself and load a page.
  const save = (event: SyntheticEvent) => {
    event.preventDefault()
    void action.run(async () => {
      // The answer replaces both `state` and the form. The saved settings may differ from what was
      // typed, and updating only one side would leave the form marked as changed. If the request
      // fails, what was typed stays.
      const answer = await setNetworkSettings(form)
      onState(answer)
      setForm(answer.settings)
      setJustSaved(true)
    }, 'save')
  }
  // Updates `state` and leaves the form alone, so unsaved edits to the bypass list survive a
  // detection.
  const detect = () => action.run(async () => onState(await detectNetworkSettings()), 'detect')
  // Sends the form as it stands, so settings can be tried before they are saved. The old result is
  // cleared first; otherwise it would still be on show while the new test runs, or after it fails.
  const test = () =>
    action.run(async () => {
      setResult(undefined)
      setResult(await testNetworkSettings(form))
    }, 'test')

  return (
    <form onSubmit={save}>
      <Fieldset className="settings-form" disabled={action.busy}>
        <SettingsError error={state.problem} />
        <SettingsGroup title={t('network.proxy')}>
          <SettingsRow title={t('settings.network.mode')} description={t(`network.hints.${form.mode}`)}>
            <SegmentedControl
              size="sm"
              label={t('network.modeLabel')}
              value={form.mode}
              options={[
                { value: 'auto', label: t('network.automatic') },
                { value: 'manual', label: t('network.manual') },
                { value: 'direct', label: t('network.direct') },
              ]}
              onChange={(mode) => edit({ mode })}
            />
          </SettingsRow>
          {form.mode === 'auto' && (
            <SettingsRow
              title={t('settings.network.currentSource')}
              description={networkRouteSummary(state.detected)}
            >
              {canDetect && (
                <Button size="sm" onClick={detect}>
                  {t(action.running === 'detect' ? 'network.detecting' : 'network.detect')}
                </Button>
              )}
            </SettingsRow>
          )}
          {form.mode !== 'direct' && <ProxyFields form={form} edit={edit} />}
        </SettingsGroup>

        <NetworkStatus state={state} isChanged={isChanged} isJustSaved={isJustSaved} action={action} />

        <SettingsGroup title={t('settings.network.status')}>
          <SettingsRow title={t('network.testTarget')}>
            <Button size="sm" disabled={lacksAddress} onClick={test}>
              {t(action.running === 'test' ? 'network.testing' : 'network.test')}
            </Button>
          </SettingsRow>
          {result && <TestResult result={result} />}
        </SettingsGroup>

        <FormFooter
          error={action.error ?? readError}
          saving={action.running === 'save'}
          disabled={!isChanged || lacksAddress}
        />
      </Fieldset>
    </form>
  )
}

/**
 * The address belongs to manual mode, while the bypass list is shown in automatic mode too. The
 * caller draws nothing here for a direct connection.
 */
function ProxyFields({
  form,
  edit,
}: {
  form: NetworkSettings
  edit: (change: Partial<NetworkSettings>) => void
}) {
  // Addresses and host names aren't prose, so the browser shouldn't complete them or mark them as
  // misspelled.
  const asTyped = { autoComplete: 'off', spellCheck: false }
  return (
    <div className="settings-fields">
      {form.mode === 'manual' && (
        <Field label={t('network.proxyUrl')} hint={t('network.clashHint')}>
          {(control) => (
            <TextInput
              {...control}
              {...asTyped}
              type="url"
              required
              placeholder="http://127.0.0.1:7890"
              value={form.proxyUrl}
              onChange={(event) => edit({ proxyUrl: event.target.value })}
            />
          )}
        </Field>
      )}
      <Field label={t('network.bypass')} hint={t('network.bypassHint')}>
        {(control) => (
          <TextInput
            {...control}
            {...asTyped}
            placeholder="example.com, .internal.example"
            value={form.noProxy}
            onChange={(event) => edit({ noProxy: event.target.value })}
          />
        )}
      </Field>
    </div>
  )
}

interface NetworkStatusProps {
  state: NetworkState
  isChanged: boolean
  isJustSaved: boolean
  /**
   * The same action as the form's, so a restart also locks the form, and its error appears in the
   * footer.
   */
  action: Action
}

function NetworkStatus({
  state: { requiresRestart, detected },
  isChanged,
  isJustSaved,
  action,
}: NetworkStatusProps) {
  // With nothing to report there is no group at all; an empty one would still be announced by its
  // label.
  if (!isChanged && !requiresRestart && !isJustSaved && !detected.warning) return null
  // The restart button needs `restartApp`. Without it the note still says that a restart is due.
  // Just after a save, one note says both that the settings were saved and that a restart is
  // needed, so the success note is left out.
  const bridge = desktopBridge()
  return (
    <div className="settings-notes" role="group" aria-label={t('network.status')}>
      {isChanged && <SettingsNote>{t('network.unsaved')}</SettingsNote>}
      {requiresRestart && (
        <SettingsNote role="status">
          {(isJustSaved ? t('network.savedPrefix') : '') + restartRequest()}
          {bridge?.restartApp && (
            <Button size="sm" onClick={() => action.run(() => bridge.restartApp!(), 'restart')}>
              {t(action.running === 'restart' ? 'network.restarting' : 'network.restartNow')}
            </Button>
          )}
        </SettingsNote>
      )}
      {isJustSaved && !requiresRestart && (
        <SettingsNote tone="success" role="status">
          {t('network.saved')}
        </SettingsNote>
      )}
      {detected.warning && (
        <SettingsNote>{knownErrorText({ code: detected.warningCode }, detected.warning)}</SettingsNote>
      )}
    </div>
  )
}

/**
 * Three cases: with no bridge there is a service to restart; with a bridge that can't restart the
 * application, the person has to do it; otherwise the text goes with the button beside it.
 */
function restartRequest() {
  const bridge = desktopBridge()
  if (!bridge) return t('network.restartServiceToApply')
  return t(bridge.restartApp ? 'network.restartToApply' : 'network.restartAppToApply')
}

function TestResult({
  result: { reachable, statusCode, route, elapsedMs, error },
}: {
  result: NetworkTestResult
}) {
  // A failure is an alert, a success a quieter status. Without an HTTP status the title has a dash
  // in its place, and a failure with no message of its own gets a general text.
  return (
    <SettingsNote
      tone={reachable ? 'success' : 'danger'}
      role={reachable ? 'status' : 'alert'}
      title={`HTTP ${statusCode ?? '—'} · ${networkRouteSummary(route)}`}
    >
      {reachable ? t('network.reachable', { ms: elapsedMs }) : (error ?? t('providers.status.failed'))}
    </SettingsNote>
  )
}

/**
 * Gives the source alone when there is no HTTP proxy. With proxies a and b the result is "source ·
 * a / b"; if both are the same, it is named once.
 */
function networkRouteSummary({ source, httpProxy, httpsProxy }: NetworkProxy) {
  const label = t(`network.source.${source}`)
  if (!httpProxy) return label
  return `${label} · ${httpProxy}${httpsProxy && httpsProxy !== httpProxy ? ` / ${httpsProxy}` : ''}`
}
