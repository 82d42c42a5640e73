/*
 * Turns one model entry into a list row with a visibility switch, a detail line and badges for its
 * capabilities and source. The row keeps no state: the switch reports through onVisibleChange, and
 * buttons come in as children. The delete button is one of those children and holds its own
 * confirmation step.
 */
import { useState, type ReactNode } from 'react'
import { hyper3DCredits } from '#shared/media/model3d/cloud-models.ts'
import type { ProviderModelEntry } from '#shared/models/provider-views.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import { t } from '../../../i18n/translate.ts'
import { CloseIcon, TrashIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Badge } from '../../../ui/kit/marks.tsx'
import { ModelRow } from './model-list.tsx'
import './texts.ts'

interface ProviderModelRowProps {
  model: ProviderModelEntry
  isDefault: boolean
  sourceLabel: string | undefined
  busy: boolean
  onVisibleChange: (visible: boolean) => void
  /** Its buttons. */
  children: ReactNode
}

/**
 * Translation keys by the source of an entry; used only if the row gets no sourceLabel.
 */
const SOURCES = {
  preset: 'models.source.official',
  cloud: 'models.source.cloud',
  custom: 'models.filter.custom',
}

export function ProviderModelRow({
  model,
  isDefault,
  sourceLabel,
  busy,
  onVisibleChange,
  children,
}: ProviderModelRowProps) {
  const { id, name, visible, capabilities, source } = model
  // The caller's label wins over the entry's own source. With neither, this is undefined and no
  // source badge is drawn.
  const sourceText = sourceLabel ?? (source && t(SOURCES[source]))
  // An empty capabilities list disables the switch. A missing list doesn't, because undefined
  // isn't equal to 0.
  return (
    <ModelRow
      id={id}
      name={name}
      detail={detailLine(model)}
      isDefault={isDefault}
      muted={!visible}
      choice={{ checked: visible, busy, disabled: capabilities?.length === 0, onChange: onVisibleChange }}
    >
      {badgeTexts(model).map((label) => (
        <Badge key={label}>{label}</Badge>
      ))}
      {sourceText && <Badge tone="outline">{sourceText}</Badge>}
      {children}
    </ModelRow>
  )
}

function badgeTexts({ capabilities, custom }: ProviderModelEntry) {
  // A missing list means that the capabilities aren't known, so at most the custom mark is shown.
  // An empty list is a known answer and gets the unassigned badge.
  if (!capabilities) return custom ? [t('models.filter.custom')] : []
  return capabilities.length > 0
    ? capabilities.map((use) => t(`capability.${use}`))
    : [t('models.unassigned')]
}

function detailLine({ id, description, model3d }: ProviderModelEntry) {
  // Id "m" with description "Fast" gives "m · Fast". Without a description there is no detail
  // line, as the id alone isn't repeated here.
  if (!model3d) return description && `${id} · ${description}`
  const { protocol, maxReferenceImages, polycount } = model3d.settings
  const credits = protocol === 'hyper3d' ? hyper3DCredits(id) : undefined
  const [min, max] = [polycount.min, polycount.max].map((faces) => faces.toLocaleString(currentLanguage))
  // The credits part is left out only when undefined, so a cost of 0 would still be shown.
  return [
    id,
    ...(credits === undefined ? [] : [t('models.creditsPerGeneration', { credits })]),
    t('models.upToReferences', { count: maxReferenceImages }),
    t('models.faceRange', { min, max }),
  ].join(' · ')
}

/** Asks in its own place before it deletes. */
export function DeleteModelButton({
  name,
  busy,
  onDelete,
}: {
  name: string
  busy: boolean
  onDelete: () => unknown
}) {
  // The icon button toggles this, so it both asks and cancels. A failed deletion leaves it set,
  // and the person can try again at once.
  const [confirming, setConfirming] = useState(false)
  return (
    <>
      {confirming && (
        <Button size="sm" variant="danger" disabled={busy} onClick={onDelete}>
          {t('common.delete')}
        </Button>
      )}
      <IconButton
        size="sm"
        label={confirming ? t('models.cancelDeletion') : t('common.deleteName', { name })}
        disabled={busy}
        onClick={() => setConfirming(!confirming)}
      >
        {confirming ? <CloseIcon size="sm" /> : <TrashIcon size="sm" />}
      </IconButton>
    </>
  )
}
