import { useState, type SubmitEvent } from 'react'
import type { Connection, ConnectionTestResult } from '#shared/mcp/api.ts'
import {
  deleteConnection,
  getConnectionDefinition,
  runConnectionAction,
  saveConnectionDefinition,
  updateConnection,
} from '../../client/requests/connections.ts'
import { useAction, type Action } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { ExternalLinkIcon, PlugIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { Switch } from '../../ui/kit/choices.tsx'
import { Field, TextArea, TextInput } from '../../ui/kit/fields.tsx'
import { useConfirm } from '../../ui/overlays/use-confirm.tsx'
import { McpTestResult } from '../../widgets/plugins/mcp-test-result.tsx'
import { isHttpUrl, OpenLinkFailedNotice } from '../parts/external-links.tsx'
import { SettingsError, SettingsRow } from '../parts/settings-layout.tsx'
import { ConnectionConfigurationControls } from './connection-configuration.tsx'
import { parseCommentedJson } from './new-connections.ts'
import '../../widgets/providers/texts.ts'
import '../../widgets/plugins/setting-texts.ts'
import './texts.ts'

const SIGN_IN_INTERVAL = 2000

interface ConnectionItemProps {
  connection: Connection
  isOpen: boolean
  onToggle: () => void
  onChanged: () => Promise<void>
}

export function ConnectionItem({ connection, isOpen, onToggle, onChanged }: ConnectionItemProps) {
  const { id, displayName, enabled } = connection
  const action = useAction()
  return (
    <>
      <SettingsRow
        icon={<PlugIcon />}
        title={displayName}
        description={connectionSummary(connection)}
        onClick={onToggle}
      >
        <Button size="sm" variant="ghost" aria-expanded={isOpen} onClick={onToggle}>
          {t('connections.manage')}
        </Button>
        <Switch
          size="sm"
          label={t('plugins.enableName', { name: displayName })}
          checked={enabled}
          disabled={action.busy}
          onChange={(next) =>
            action.run(async () => {
              await updateConnection(id, { enabled: next })
              await onChanged()
            })
          }
        />
      </SettingsRow>
      {isOpen && <ConnectionDetails connection={connection} action={action} onChanged={onChanged} />}
      <SettingsError error={action.error} />
    </>
  )
}

function connectionSummary({ transport, status, toolCount = 0 }: Connection) {
  const state = {
    connected: t('pluginControls.connectedTools', { count: toolCount }),
    'not-configured': t('plugins.needsConfiguration'),
    disabled: t('common.disabled'),
    'needs-auth': t('pluginControls.authorizationRequired'),
    failed: t('providers.status.failed'),
    enabled: t('connections.untested'),
  }[status]
  return `${transport === 'http' ? 'HTTP' : t('pluginControls.localCommand')} · ${state}`
}

interface ConnectionDetailsProps extends Pick<ConnectionItemProps, 'connection' | 'onChanged'> {
  action: Action
}

function ConnectionDetails({ connection, action, onChanged }: ConnectionDetailsProps) {
  const { id, displayName, transport } = connection
  const [result, setResult] = useState<ConnectionTestResult>()
  const [definition, setDefinition] = useState<string>()
  /** Counts the saved definitions: each may refer to other fields. */
  const [revision, setRevision] = useState(0)
  const [confirm, confirmDialog] = useConfirm()

  const run = (work: () => Promise<unknown>, name?: string) =>
    action.run(async () => {
      await work()
      await onChanged()
    }, name)
  const probe = (step: 'test' | 'auth-start' | 'auth-complete', input?: string) =>
    run(async () => {
      if (step !== 'auth-complete') setResult(undefined) // or a sign-in that fails would lose its link
      setResult(await runConnectionAction(id, step, input))
    }, step)
  /** Mostly the browser completes the sign-in by itself. */
  const lookForSignIn = async () => {
    const next = await runConnectionAction(id, 'auth-complete')
    if (next.authorizationUrl) return next
    setResult(next)
    await onChanged()
    return next
  }
  const isSigningIn = result?.authorizationUrl !== undefined
  const signIn = useRead(['mcp-sign-in', id], lookForSignIn, {
    enabled: isSigningIn,
    interval: SIGN_IN_INTERVAL,
  })
  const edit = () =>
    run(async () => setDefinition(JSON.stringify((await getConnectionDefinition(id)).definition, null, 2)))
  const save = (text: string) =>
    run(async () => {
      await saveConnectionDefinition(id, parseCommentedJson(text) as Record<string, unknown>)
      setDefinition(undefined)
      setResult(undefined)
      setRevision(revision + 1)
    })
  const remove = async () => {
    const isConfirmed = await confirm({
      title: t('connections.deleteTitle'),
      description: t('connections.confirmDelete', { name: displayName }),
      confirmLabel: t('common.delete'),
      danger: true,
    })
    if (isConfirmed) await run(() => deleteConnection(id))
  }
  return (
    <div className="settings-fields connection-details">
      <div className="connection-actions">
        <Button size="sm" disabled={action.busy} onClick={() => probe('test')}>
          {t(action.running === 'test' ? 'pluginControls.testing' : 'pluginControls.test')}
        </Button>
        {transport === 'http' && (
          <Button size="sm" disabled={action.busy} onClick={() => probe('auth-start')}>
            {t('pluginControls.authorize')}
          </Button>
        )}
        <Button size="sm" disabled={action.busy || definition !== undefined} onClick={edit}>
          {t('pluginControls.editConfiguration')}
        </Button>
        <Button size="sm" variant="ghost" disabled={action.busy} onClick={() => void remove()}>
          {t('connections.delete')}
        </Button>
      </div>
      {result && <McpTestResult {...result} />}
      {result?.authorizationUrl && (
        <SignIn
          url={result.authorizationUrl}
          busy={action.busy}
          onComplete={(address) => probe('auth-complete', address)}
        />
      )}
      {isSigningIn && <SettingsError error={signIn.error} />}
      {definition !== undefined && (
        <DefinitionEditor
          text={definition}
          busy={action.busy}
          onChange={setDefinition}
          onCancel={() => setDefinition(undefined)}
          onSave={() => void save(definition)}
        />
      )}
      <ConnectionConfigurationControls key={revision} connectionId={id} onSaved={onChanged} />
      {confirmDialog}
    </div>
  )
}

interface SignInProps {
  /** Named by the server, so it may be anything. */
  url: string
  busy: boolean
  onComplete: (address: string) => Promise<boolean>
}

function SignIn({ url, busy, onComplete }: SignInProps) {
  const [address, setAddress] = useState('')
  const complete = (event: SubmitEvent) => {
    event.preventDefault()
    void onComplete(address)
  }
  if (!isHttpUrl(url)) return <OpenLinkFailedNotice url={url} />
  return (
    <form className="connection-form" autoComplete="off" onSubmit={complete}>
      <a href={url} target="_blank" rel="noreferrer">
        {t('pluginControls.openAuthorization')} <ExternalLinkIcon size="xs" />
      </a>
      <Field label={t('pluginControls.pasteCallback')}>
        {(control) => (
          <TextInput
            {...control}
            autoComplete="off"
            value={address}
            onChange={({ target }) => setAddress(target.value)}
          />
        )}
      </Field>
      <Button type="submit" size="sm" disabled={busy || address.trim() === ''}>
        {t('pluginControls.completeAuthorization')}
      </Button>
    </form>
  )
}

interface DefinitionEditorProps {
  text: string
  busy: boolean
  onChange: (text: string) => void
  onCancel: () => void
  onSave: () => void
}

function DefinitionEditor({ text, busy, onChange, onCancel, onSave }: DefinitionEditorProps) {
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    onSave()
  }
  return (
    <form className="connection-form" autoComplete="off" onSubmit={submit}>
      <Field label={t('pluginControls.mcpConfiguration')} hint={t('pluginControls.credentialsReferenced')}>
        {(control) => (
          <TextArea
            {...control}
            rows={10}
            spellCheck={false}
            value={text}
            onChange={({ target }) => onChange(target.value)}
          />
        )}
      </Field>
      <div className="connection-actions">
        <Button type="submit" variant="primary" disabled={busy}>
          {t('pluginControls.saveConfiguration')}
        </Button>
        <Button variant="ghost" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
      </div>
    </form>
  )
}
