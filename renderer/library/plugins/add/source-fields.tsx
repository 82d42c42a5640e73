/*
 * Draws the form for choosing where a plugin comes from and turns its state into something that
 * can be read. The state lives in the parent: each field reports only what it changed, and the
 * parent merges that in. `chosenPackage` then picks one source from the whole form, looking at the
 * open tab alone.
 */
import type { PluginSource } from '#shared/plugins/market/sources.ts'
import { t } from '../../../i18n/translate.ts'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { Field, TextInput } from '../../../ui/kit/fields.tsx'
import { FilePickerField } from '../../../ui/kit/file-picker-field.tsx'
import { Tabs } from '../../../ui/kit/tabs.tsx'
import { FolderField } from '../../../widgets/plugins/folder-field.tsx'
import './texts.ts'

interface SourceForm {
  tab: 'github' | 'local'
  repository: string
  folder: string
  /**
   * Folder and file exclude each other: choosing one clears the other in the same change.
   */
  file?: File
  /**
   * Counts only together with a folder. It keeps its value when a file is chosen, but has no
   * effect there.
   */
  develop: boolean
}

export const EMPTY_SOURCE_FORM: SourceForm = { tab: 'github', repository: '', folder: '', develop: false }

/** `undefined` while the form names nothing to read. */
export function chosenPackage({
  tab,
  repository,
  folder,
  file,
  develop,
}: SourceForm): PluginSource | File | undefined {
  // Trimmed, so that a field with nothing but spaces counts as empty.
  const [url, path] = [repository.trim(), folder.trim()]
  if (tab === 'github') return url ? { type: 'github', url } : undefined
  // A folder goes before a file, and with neither the result is `undefined`. The folder `/a` with
  // `develop` on gives a directory source with `development: true`; with it off, the key is left
  // out altogether.
  return path ? { type: 'directory', path, ...(develop && { development: true }) } : file
}

interface SourceFieldsProps {
  form: SourceForm
  busy: boolean
  onChange: (change: Partial<SourceForm>) => void
}

export function SourceFields({ form, busy, onChange }: SourceFieldsProps) {
  // While a package is being read the form must keep matching it, so each control is locked in its
  // own way: the tabs drop the change, the address turns read-only, the others get `busy` or
  // `disabled`. Choosing a folder sends `file: undefined` explicitly, because a key that is absent
  // from the change would leave the old file in place when the parent merges it.
  return (
    <>
      <Tabs
        variant="pills"
        label={t('pluginAdd.source')}
        value={form.tab}
        tabs={[
          { value: 'github', label: 'GitHub' },
          { value: 'local', label: t('pluginAdd.local') },
        ]}
        onChange={(tab) => busy || onChange({ tab })}
      />
      {form.tab === 'github' ? (
        <Field label={t('pluginAdd.repository')} hint={t('pluginAdd.repositoryHint')}>
          {(control) => (
            <TextInput
              {...control}
              type="url"
              required
              data-modal-initial-focus
              spellCheck={false}
              placeholder="https://github.com/publisher/plugin"
              value={form.repository}
              readOnly={busy}
              onChange={(event) => onChange({ repository: event.target.value })}
            />
          )}
        </Field>
      ) : (
        <>
          <FolderField
            label={t('pluginAdd.folder')}
            chooseLabel={t('pluginAdd.chooseFolder')}
            emptyLabel={t('pluginAdd.noFolder')}
            hint={t('pluginAdd.folderHint')}
            placeholder="/Users/me/my-plugin"
            folder={form.folder}
            busy={busy}
            onChange={(folder) => onChange({ folder, file: undefined })}
          />
          <Checkbox
            label={t('pluginAdd.develop')}
            description={t('pluginAdd.developHint')}
            checked={form.develop}
            busy={busy}
            onChange={(develop) => onChange({ develop })}
          />
          <FilePickerField
            label={t('pluginAdd.packageFile')}
            chooseLabel={t('pluginAdd.chooseFile')}
            emptyLabel={t('pluginAdd.noFile')}
            accept=".tgz,.tar.gz,application/gzip"
            file={form.file}
            disabled={busy}
            onChange={(file) => onChange({ file, folder: '' })}
          />
        </>
      )}
    </>
  )
}
