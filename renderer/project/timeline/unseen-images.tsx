import { findAgentModel } from '#shared/agent/agent-models.ts'
import { t } from '../../i18n/translate.ts'
import { providerSettingsRoute } from '../../navigation/hash-routes.ts'
import { Button } from '../../ui/kit/button.tsx'
import { useConversationModel } from '../composer/use-conversation-model.ts'
import './texts.ts'

/** The conversation's model, if images are left out of what it is sent. */
export function useTextOnlyModel() {
  const { catalog, model } = useConversationModel()
  const known = findAgentModel(catalog.models, model)
  return known?.textOnly ? known : undefined
}

/** Says that the model didn't get a message's images: it answers without them, and may not say so. */
export function UnseenImages() {
  const model = useTextOnlyModel()
  if (!model) return null
  if (model.refusedImages)
    return <p className="unseen-images">{t('timeline.refusedImages', { model: model.name })}</p>
  return (
    <p className="unseen-images">
      {t('timeline.unseenImages', { model: model.name })}
      <Button
        size="sm"
        variant="ghost"
        onClick={() => (window.location.hash = providerSettingsRoute('language'))}
      >
        {t('common.settings')}
      </Button>
    </p>
  )
}
