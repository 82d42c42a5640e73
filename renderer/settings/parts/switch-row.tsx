import { Switch } from '../../ui/kit/choices.tsx'
import { SettingsRow } from './settings-layout.tsx'

interface SwitchRowProps {
  title: string
  description?: string
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
}

/** A row whose control is a switch, labelled with the row's title. */
export function SwitchRow({ title, description, ...control }: SwitchRowProps) {
  return (
    <SettingsRow title={title} description={description}>
      <Switch label={title} {...control} />
    </SettingsRow>
  )
}
