import {
  formatCell,
  type DecimalSign,
  type UnclearNumberError,
} from '#shared/canvas/canvas-table/column-cells.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { ownDecimalSign } from '../cell-text.ts'
import '../texts.ts'

interface NumberQuestionProps {
  number: UnclearNumberError
  onAnswer: (sign?: DecimalSign) => void
}

/** Asks what a number such as "1.250" means, where neither its file nor the person's language tells. */
export function NumberQuestion({ number: { place, readings }, onAnswer }: NumberQuestionProps) {
  const shown = (sign: DecimalSign) => formatCell(readings[sign], ownDecimalSign())
  return (
    <Dialog
      open
      size="sm"
      title={t('tableNode.unclearNumber', { text: place.text })}
      description={t('tableNode.unclearNumberPlace', { row: place.row, column: place.column })}
      onClose={() => onAnswer()}
      footer={
        <>
          <Button variant="ghost" onClick={() => onAnswer()}>
            {t('common.cancel')}
          </Button>
          <Button onClick={() => onAnswer(',')}>{shown(',')}</Button>
          <Button onClick={() => onAnswer('.')}>{shown('.')}</Button>
        </>
      }
    />
  )
}
