import { t } from '../../../i18n/translate.ts'
import { ChipSelect } from '../../../widgets/media/choices/chip-select.tsx'
import { modelKey } from '../../../widgets/media/media-choices.ts'
import type { CatalogModel } from '../../../widgets/models/catalog-model.ts'
import { ProviderMark } from '../../../widgets/providers/provider-mark.tsx'
import '../texts.ts'

interface OnboardingDefaultModelProps {
  models: readonly CatalogModel[]
  model: CatalogModel
  busy: boolean
  onChange: (model: CatalogModel) => void
}

/** The model that answers from now on. */
export function OnboardingDefaultModel({ models, model, busy, onChange }: OnboardingDefaultModelProps) {
  return (
    <div className="onboarding-default-model">
      <ProviderMark provider={model.provider} name={model.providerName} size={16} />
      <span>{t('onboarding.defaultModel')}</span>
      {models.length > 1 ? (
        <ChipSelect
          label={t('onboarding.defaultModel')}
          value={modelKey(model)}
          disabled={busy}
          options={models.map((each) => ({
            value: modelKey(each),
            label: each.name,
            group: each.providerName,
          }))}
          onChange={(key) => onChange(models.find((each) => modelKey(each) === key)!)}
        />
      ) : (
        <strong>{model.name}</strong>
      )}
    </div>
  )
}
