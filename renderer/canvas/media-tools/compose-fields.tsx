import type { ComponentProps } from 'react'
import { t } from '../../i18n/translate.ts'
import { ArrowLeftIcon, ArrowRightIcon } from '../../ui/icons/icon-set.tsx'
import type { useProjectFileImage } from '../../ui/images/use-project-file.ts'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { Field, TextInput } from '../../ui/kit/fields.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import '../documents/texts.ts'
import '../nodes/media/texts.ts'
import './texts.ts'

export const FPS_LIMITS = { min: 0.1, max: 120, step: 0.1 }

interface NumberFieldProps extends Omit<ComponentProps<typeof TextInput>, 'onChange'> {
  label: string
  onChange: (text: string) => void
}

export function NumberField({ label, onChange, ...input }: NumberFieldProps) {
  return (
    <Field label={label}>
      {(control) => (
        <TextInput {...control} {...input} type="number" onChange={({ target }) => onChange(target.value)} />
      )}
    </Field>
  )
}

/** An empty field gives no value. */
export function numberOf(text: string): number | undefined {
  return text === '' ? undefined : Number(text)
}

interface MoveButtonsProps<Item> {
  items: readonly Item[]
  at: number
  onChange: (items: Item[]) => void
}

/** Swaps an item with one of its neighbours. */
export function MoveButtons<Item>({ items, at, onChange }: MoveButtonsProps<Item>) {
  const swapWith = (other: number) => onChange(items.with(at, items[other]!).with(other, items[at]!))
  return (
    <span className="canvas-move-buttons">
      <IconButton
        size="sm"
        label={t('assetCanvas.mediaTools.moveEarlier')}
        disabled={at === 0}
        onClick={() => swapWith(at - 1)}
      >
        <ArrowLeftIcon />
      </IconButton>
      <IconButton
        size="sm"
        label={t('assetCanvas.mediaTools.moveLater')}
        disabled={at === items.length - 1}
        onClick={() => swapWith(at + 1)}
      >
        <ArrowRightIcon />
      </IconButton>
    </span>
  )
}

export function LoadNotice({ file }: { file: ReturnType<typeof useProjectFileImage> }) {
  if (!file.error) return null
  const retry = (
    <Button size="sm" disabled={file.loading} onClick={file.retry}>
      {t(file.loading ? 'assetCanvas.checking' : 'canvasDoc.checkAgain')}
    </Button>
  )
  return (
    <Alert tone="warning" action={retry}>
      {file.error}
    </Alert>
  )
}
