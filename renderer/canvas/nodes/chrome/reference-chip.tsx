/*
 * Draws the small chips that stand for the things a node or prompt refers to, each with a picture
 * or icon and a remove button. ReferenceChip gets its URL and error state from
 * useProjectFileImage, and shows the icon of the kind for as long as there is no URL. An error
 * adds a retry button over whatever the chip is showing. ReferenceChipList maps text references
 * onto such chips and reports a removal as a position in the list it was given.
 */
import type { MediaKind } from '#shared/media/media-files.ts'
import { t } from '../../../i18n/translate.ts'
import { CloseIcon, RefreshIcon } from '../../../ui/icons/icon-set.tsx'
import { useProjectFileImage } from '../../../ui/images/use-project-file.ts'
import { PlainButton } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import '../../../widgets/composer/texts.ts'
import type { TextReferences } from '../../model/node-views.ts'
import { MEDIA_ICONS } from '../node-icons.ts'
import './composer.css'
import './texts.ts'

/** A linked document may be a megabyte long. */
const MAX_TOOLTIP_LENGTH = 400

interface ReferenceChipProps {
  reference: {
    type: MediaKind | 'text' | 'document'
    name: string
    label: string
    assetId?: string
    text?: string
  }
  caption?: string
  removeLabel?: string
  disabled: boolean
  onRemove?: () => void
}

export function ReferenceChip({ reference, caption, removeLabel, disabled, onRemove }: ReferenceChipProps) {
  const { type, name, label, text } = reference
  // Only images and videos have a picture to load. Any other kind hands the hook undefined, even
  // if the reference carries an asset id.
  const assetId = type === 'image' || type === 'video' ? reference.assetId : undefined
  const { url, error, loading, retry } = useProjectFileImage(undefined, '', { assetId })
  const isText = type === 'text' || type === 'document'
  const Icon = MEDIA_ICONS[isText ? 'document' : type]
  const remove = removeLabel ?? t('attachments.remove', { name })
  // The tooltip prefers the error, then the text, then the names. Empty text falls through because
  // of `||`. A label "Image 1" with the name "cat.png" gives "Image 1: cat.png", while equal label
  // and name are shown once.
  return (
    <div
      className={classes(
        'canvas-media-reference',
        isText && 'canvas-text-reference',
        error && 'is-unavailable',
      )}
      title={error ?? shortened(text || (label === name ? name : `${label}: ${name}`))}
    >
      <span className="canvas-reference-picture">
        {!url ? (
          <Icon size={18} />
        ) : type === 'video' ? (
          <video src={url} muted playsInline preload="metadata" />
        ) : (
          <img src={url} alt={name} draggable={false} />
        )}
        {error && (
          <PlainButton
            className="canvas-reference-retry"
            title={t('canvasNode.recheckDetail', { name, error })}
            aria-label={t('canvasNode.recheck', { name })}
            disabled={loading}
            onClick={retry}
          >
            <RefreshIcon />
          </PlainButton>
        )}
      </span>
      {caption && <small>{caption}</small>}
      <button
        type="button"
        className="canvas-reference-remove"
        title={remove}
        aria-label={remove}
        disabled={disabled}
        onClick={onRemove}
      >
        <CloseIcon size={10} />
      </button>
    </div>
  )
}

function shortened(text: string) {
  // The cut counts UTF-16 units and can split a surrogate pair, so toWellFormed replaces a lone
  // half with U+FFFD. A text of 401 units becomes 400 and an ellipsis; one of exactly 400 stays
  // whole.
  return text.length > MAX_TOOLTIP_LENGTH ? `${text.slice(0, MAX_TOOLTIP_LENGTH).toWellFormed()}…` : text
}

export function ReferenceChipList({
  references,
  onRemoveReference,
  busy,
}: TextReferences & { busy: boolean }) {
  if (references.length === 0) return null
  return (
    <div className="canvas-media-references" role="group" aria-label={t('canvasNode.references')}>
      {references.map((reference, index) => (
        <ReferenceChip
          key={reference.nodeId}
          reference={{ ...reference, label: reference.name }}
          caption={reference.name}
          disabled={busy}
          onRemove={() => onRemoveReference(index)}
        />
      ))}
    </div>
  )
}
