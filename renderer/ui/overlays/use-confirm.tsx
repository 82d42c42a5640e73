import { useCallback, useEffect, useRef, useState, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { Button } from '../kit/button.tsx'
import { Dialog } from './dialog.tsx'

interface ConfirmRequest {
  title: string
  description: ReactNode
  confirmLabel: string
  danger?: boolean
}

/** Asks before something that can't be taken back: `const [confirm, dialog] = useConfirm()`, and draw the dialog. */
export function useConfirm(): [confirm: (request: ConfirmRequest) => Promise<boolean>, dialog: ReactNode] {
  const [request, setRequest] = useState<ConfirmRequest>()
  const waiting = useRef<(answer: boolean) => void>(undefined)

  const answer = useCallback((value: boolean) => {
    waiting.current?.(value)
    waiting.current = undefined
    setRequest(undefined)
  }, [])
  const confirm = useCallback((next: ConfirmRequest) => {
    waiting.current?.(false) // a newer question takes the place of an open one
    setRequest(next)
    return new Promise<boolean>((resolve) => {
      waiting.current = resolve
    })
  }, [])
  useEffect(() => () => waiting.current?.(false), [])

  const dialog = request && (
    <Dialog
      open
      size="sm"
      onClose={() => answer(false)}
      title={request.title}
      description={request.description}
      footer={
        <>
          <Button data-modal-initial-focus={request.danger || undefined} onClick={() => answer(false)}>
            {t('common.cancel')}
          </Button>
          <Button
            variant={request.danger ? 'danger' : 'primary'}
            data-modal-initial-focus={request.danger ? undefined : true}
            onClick={() => answer(true)}
          >
            {request.confirmLabel}
          </Button>
        </>
      }
    />
  )
  return [confirm, dialog]
}
