import {
  PUBLISH_GAME_DESCRIPTION_MAX_LENGTH,
  PUBLISH_GAME_TITLE_MAX_LENGTH,
} from '#shared/publish/publish-v1.ts'
import { t } from '../../i18n/translate.ts'
import { Field, TextArea, TextInput } from '../../ui/kit/fields.tsx'
import './texts.ts'

interface GameDetailsFieldsProps {
  title: string
  description: string
  disabled: boolean
  onTitleChange: (title: string) => void
  onDescriptionChange: (description: string) => void
}

export function GameDetailsFields({
  title,
  description,
  disabled,
  onTitleChange,
  onDescriptionChange,
}: GameDetailsFieldsProps) {
  return (
    <>
      <Field label={t('common.name')}>
        {(control) => (
          <TextInput
            {...control}
            required
            data-modal-initial-focus
            maxLength={PUBLISH_GAME_TITLE_MAX_LENGTH}
            value={title}
            disabled={disabled}
            onChange={({ target }) => onTitleChange(target.value)}
          />
        )}
      </Field>
      <Field label={t('publish.description')}>
        {(control) => (
          <TextArea
            {...control}
            rows={4}
            maxLength={PUBLISH_GAME_DESCRIPTION_MAX_LENGTH}
            placeholder={t('publish.descriptionPlaceholder')}
            value={description}
            disabled={disabled}
            onChange={({ target }) => onDescriptionChange(target.value)}
          />
        )}
      </Field>
    </>
  )
}
