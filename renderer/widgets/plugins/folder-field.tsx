import { desktopBridge } from '../../client/desktop-bridge.ts'
import { useAction } from '../../client/use-action.ts'
import { Field, PathInput } from '../../ui/kit/fields.tsx'
import { PickerField } from '../../ui/kit/file-picker-field.tsx'
import { Alert } from '../../ui/kit/messages.tsx'

interface FolderFieldProps {
  label: string
  /** These two stand in the application, where the system asks for the folder. */
  chooseLabel: string
  emptyLabel: string
  /** These two stand in a browser, where its path is typed. */
  hint: string
  placeholder: string
  folder: string
  busy: boolean
  onChange: (folder: string) => void
}

/** A folder of the computer, by its full path. */
export function FolderField(props: FolderFieldProps) {
  const { label, chooseLabel, emptyLabel, hint, placeholder, folder, busy, onChange } = props
  const bridge = desktopBridge()
  const choosing = useAction()
  if (!bridge?.selectPluginDirectory) {
    return (
      <Field label={label} hint={hint}>
        {(control) => (
          <PathInput
            {...control}
            placeholder={placeholder}
            value={folder}
            readOnly={busy}
            onChange={onChange}
          />
        )}
      </Field>
    )
  }
  const choose = async () => {
    const path = await bridge.selectPluginDirectory?.()
    if (path) onChange(path)
  }
  return (
    <>
      <PickerField
        label={label}
        chooseLabel={chooseLabel}
        emptyLabel={emptyLabel}
        chosen={folder}
        disabled={busy}
        onChoose={() => void choosing.run(choose)}
      />
      {choosing.error && <Alert tone="danger" title={choosing.error} />}
    </>
  )
}
