/*
 * Draws the row of reference slots on a generation node: the linked text, a chip for each
 * reference, a slot to add the next one, and empty slots for those still to come. The runtime
 * object supplies the data and the callbacks, and the row stores no references of its own. Its
 * only state is whether the library picker is open.
 */
import { useState } from 'react'
import { t } from '../../../i18n/translate.ts'
import { BoxIcon, PlusIcon, SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { PlainButton } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import type { GenerationNodeRuntime, ReferenceRuntime } from '../../model/node-views.ts'
import { chooseFiles } from '../../transfer/choose-files.ts'
import { LibraryPicker } from '../../transfer/library-picker.tsx'
import { ReferenceChip } from '../chrome/reference-chip.tsx'
import '../texts.ts'
import './texts.ts'

type LinkedText = Pick<GenerationNodeRuntime, 'busy' | 'linkedPrompt' | 'onDisconnectPrompt'>

export function ReferenceSlots({
  runtime,
  large = false,
}: {
  runtime: ReferenceRuntime & LinkedText
  large?: boolean
}) {
  const { references, maxReferences, slotLabels = [], linkedPrompt, busy } = runtime
  // The row is left out only if it would be empty. References beyond a maximum of 0 are still
  // drawn, so that they can be removed.
  if (linkedPrompt === undefined && references.length === 0 && maxReferences === 0) return null

  // Labels belong to positions. With the labels First and Last, a maximum of 2 and no references,
  // First goes to the add slot and Last to a later one; with one reference, Last goes to the add
  // slot and nothing follows. Without labels, the add slot falls back to the runtime's own text.
  const [nextLabel, ...laterLabels] = slotLabels.slice(references.length, maxReferences)
  const addLabel = nextLabel ? t('assetCanvas.addSlot', { slot: nextLabel }) : runtime.addLabel
  // The linked text doesn't count towards the maximum. Without an upload callback the free slot is
  // drawn as a plain hint that can't be clicked.
  const hasRoom = references.length < maxReferences
  return (
    <div
      className={classes('canvas-media-references', large && 'is-large')}
      role="group"
      aria-label={t('assetCanvas.references')}
    >
      <TextReferenceSlot runtime={runtime} />
      {references.map((reference, index) => (
        <ReferenceChip
          key={reference.key}
          reference={reference}
          caption={slotLabels[index]}
          disabled={busy}
          onRemove={() => runtime.onRemoveReference(index)}
        />
      ))}
      {hasRoom && runtime.onUploadReferences && (
        <AddReferenceButton runtime={runtime} label={addLabel} caption={nextLabel} />
      )}
      {hasRoom && !runtime.onUploadReferences && (
        <div className="canvas-media-reference is-slot" title={runtime.addLabel}>
          <span className="canvas-reference-picture">
            <BoxIcon size={18} />
          </span>
          <small>{nextLabel ?? addLabel}</small>
        </div>
      )}
      {runtime.showEmptySlots !== false &&
        laterLabels.map((label, index) => (
          <div key={index} className="canvas-media-reference is-slot is-later">
            <span className="canvas-reference-picture" />
            <small>{label}</small>
          </div>
        ))}
    </div>
  )
}

export function TextReferenceSlot({
  runtime: { linkedPrompt, busy, onDisconnectPrompt },
}: {
  runtime: LinkedText
}) {
  if (linkedPrompt === undefined) return null
  const name = t('assetCanvas.node.text')
  return (
    <ReferenceChip
      reference={{ type: 'text', name, label: name, text: linkedPrompt.trim() || t('assetCanvas.emptyText') }}
      removeLabel={t('assetCanvas.disconnectText')}
      disabled={busy}
      onRemove={onDisconnectPrompt}
    />
  )
}

interface AddReferenceButtonProps {
  runtime: ReferenceRuntime
  label: string
  caption: string | undefined
}

/**
 * The button opens the library picker if the runtime names a project and can take a picked file.
 * Otherwise it goes straight to the file dialog.
 */
function AddReferenceButton({ runtime, label, caption }: AddReferenceButtonProps) {
  const { pickImagesFrom, onAddPickedReference, uploading, accept } = runtime
  const [picking, setPicking] = useState(false)
  // Shared by the button and the picker. Several files may be chosen only if the node takes more
  // than one reference in total.
  const upload = () =>
    chooseFiles({ accept, multiple: runtime.maxReferences > 1 }, (files) => {
      // The picker closes when the files arrive and not when the dialog opens, so it stays up
      // behind the dialog.
      setPicking(false)
      runtime.onUploadReferences?.(files)
    })
  return (
    <>
      <PlainButton
        className="canvas-media-reference is-slot"
        title={label}
        aria-label={label}
        disabled={runtime.busy}
        onClick={pickImagesFrom && onAddPickedReference ? () => setPicking(true) : upload}
      >
        <span className="canvas-reference-picture">{uploading ? <SpinnerIcon /> : <PlusIcon />}</span>
        {caption && <small>{caption}</small>}
      </PlainButton>
      {picking && pickImagesFrom && (
        <LibraryPicker
          includeReferences
          title={label}
          projectId={pickImagesFrom}
          accept={({ mediaType }) => mediaType === 'image'}
          uploading={uploading}
          onUpload={upload}
          onSelect={(file) => {
            // Closed before the file is handed on, so one opening of the picker adds one
            // reference.
            setPicking(false)
            onAddPickedReference?.(file)
          }}
          onClose={() => setPicking(false)}
        />
      )}
    </>
  )
}
