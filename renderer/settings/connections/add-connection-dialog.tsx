/*
 * Asks for a new MCP connection, by URL, by local command or as pasted JSON, and creates it. The
 * three kinds share one form state, which `newServers` turns into a list of named definitions on
 * submit. The servers are created one after another; those that succeed are remembered, so a retry
 * after a failure goes on where the last attempt stopped. The parent hears of each created server
 * through `onCreated` and of the finished run through `onDone`.
 */
import { useId, useRef, useState, type SubmitEvent } from 'react'
import { createConnection } from '../../client/requests/connections.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { Field, TextArea, TextInput } from '../../ui/kit/fields.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { FormFooter } from '../../ui/overlays/form-footer.tsx'
import { parseArgumentList, parseMcpServersJson, type NewServer } from './new-connections.ts'
import './texts.ts'

/**
 * Holds the fields of all three types side by side, so switching the type loses nothing that was
 * typed. The cast widens `type` to the three values, since ConnectionForm is derived from this
 * object. `args` is text too and is parsed on submit.
 */
const EMPTY_FORM = {
  type: 'http' as 'http' | 'stdio' | 'json',
  name: '',
  url: '',
  command: '',
  args: '[]',
  json: JSON.stringify({ mcpServers: {} }, null, 2),
}
type ConnectionForm = typeof EMPTY_FORM

interface AddConnectionDialogProps {
  onCreated: () => Promise<void>
  /**
   * Called once all servers exist, with the id of the first in the list, even if an earlier
   * attempt created it.
   */
  onDone: (firstId: string) => void
  onClose: () => void
}

export function AddConnectionDialog({ onCreated, onDone, onClose }: AddConnectionDialogProps) {
  const [form, setForm] = useState(EMPTY_FORM)
  const adding = useAction()
  const formId = useId()
  /** The ids of the servers that were added before one failed, by name: the next attempt skips them. */
  const created = useRef(new Map<string, string>())

  // With servers A, B and C where B fails, the first attempt leaves A in `created` and the dialog
  // open with the error. The next one skips A, creates B and C, and passes A's id to `onDone`.
  const submit = (event: SubmitEvent) => {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault()
    void adding.run(async () => {
      // Parsed inside the action, so input that a parser rejects by throwing is handled like a
      // failed request.
      const servers = newServers(form)
      for (const { name, definition } of servers) {
        if (created.current.has(name)) continue
        const { id } = await createConnection({ displayName: name, definition })
        // Recorded at once and not after the loop, because a failure of the next server would lose
        // the id.
        created.current.set(name, id)
        // Not awaited: the next server doesn't wait for the parent to refresh.
        void onCreated()
      }
      // Relies on a list with at least one server. Its id is in the map by now, either from this
      // run or from an earlier one.
      onDone(created.current.get(servers[0]!.name)!)
    })
  }
  return (
    <Dialog
      open
      title={t('connections.add')}
      closeDisabled={adding.busy}
      onClose={onClose}
      footer={
        <FormFooter form={formId} busy={adding.busy} onCancel={onClose}>
          {t(adding.busy ? 'pluginControls.adding' : 'common.add')}
        </FormFooter>
      }
    >
      <form id={formId} className="connection-form" autoComplete="off" onSubmit={submit}>
        <ServerFields form={form} edit={(change) => setForm({ ...form, ...change })} />
        {adding.error && <Alert tone="danger" title={adding.error} />}
      </form>
    </Dialog>
  )
}

/**
 * Pasted JSON brings its own names and may hold several servers; the other types give exactly one.
 * Fields left over from another type are ignored. The name is trimmed here, so a space added
 * before a retry still matches the name in `created`.
 */
function newServers({ type, name, url, command, args, json }: ConnectionForm): NewServer[] {
  if (type === 'json') return parseMcpServersJson(json)
  const definition = type === 'http' ? { url } : { command, args: parseArgumentList(args) }
  return [{ name: name.trim(), definition }]
}

interface ServerFieldsProps {
  form: ConnectionForm
  /**
   * Takes only the changed fields; the dialog lays them over the current form.
   */
  edit: (change: Partial<ConnectionForm>) => void
}

/**
 * Fields of the other types are not rendered at all, so their `required` can't hold up the submit.
 * The name field is dropped for JSON, where the names come from the pasted text.
 */
function ServerFields({ form, edit }: ServerFieldsProps) {
  const { type } = form
  return (
    <>
      {type !== 'json' && (
        <Field label={t('connections.name')}>
          {(control) => (
            <TextInput
              {...control}
              required
              maxLength={100}
              placeholder="GitHub"
              value={form.name}
              onChange={({ target }) => edit({ name: target.value })}
            />
          )}
        </Field>
      )}
      <Field label={t('pluginControls.connectionType')}>
        {(control) => (
          <Select
            {...control}
            label={t('pluginControls.connectionType')}
            value={type}
            options={[
              { value: 'http', label: 'HTTP' },
              { value: 'stdio', label: t('pluginControls.localCommand') },
              { value: 'json', label: t('pluginControls.pasteConfig') },
            ]}
            onChange={(next) => edit({ type: next })}
          />
        )}
      </Field>
      {type === 'http' && (
        <Field label={t('pluginControls.mcpUrl')}>
          {(control) => (
            <TextInput
              {...control}
              type="url"
              required
              placeholder="https://example.com/mcp"
              value={form.url}
              onChange={({ target }) => edit({ url: target.value })}
            />
          )}
        </Field>
      )}
      {type === 'stdio' && (
        <Field label={t('pluginControls.command')}>
          {(control) => (
            <TextInput
              {...control}
              required
              spellCheck={false}
              placeholder="npx"
              value={form.command}
              onChange={({ target }) => edit({ command: target.value })}
            />
          )}
        </Field>
      )}
      {type === 'stdio' && (
        <Field label={t('pluginControls.arguments')}>
          {(control) => (
            <TextArea
              {...control}
              rows={3}
              spellCheck={false}
              value={form.args}
              onChange={({ target }) => edit({ args: target.value })}
            />
          )}
        </Field>
      )}
      {type === 'json' && (
        <Field label={t('pluginControls.mcpConfig')} hint={t('connections.pasteHint')}>
          {(control) => (
            <TextArea
              {...control}
              rows={8}
              spellCheck={false}
              value={form.json}
              onChange={({ target }) => edit({ json: target.value })}
            />
          )}
        </Field>
      )}
    </>
  )
}
