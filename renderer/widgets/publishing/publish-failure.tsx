import { useEffect, useRef } from 'react'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import './publish-dialog.css'
import './texts.ts'

interface PublishFailureProps {
  message: string
  /** Absent for what the agent can't mend. */
  onAskAgent: (() => void) | undefined
}

/** Why the game wasn't built or published. The output of its build follows the sentence. */
export function PublishFailure({ message, onAskAgent }: PublishFailureProps) {
  const line = useRef<HTMLDivElement>(null)
  // It is the last line of a form that may be taller than the window.
  useEffect(() => {
    line.current?.scrollIntoView({ block: 'nearest' })
  }, [])
  const [sentence, output] = message.split(/\n+(.*)/s)
  return (
    <div ref={line} className="publish-error">
      <Alert tone="danger">
        {sentence}
        {output && <pre>{output}</pre>}
        {onAskAgent && (
          <Button size="sm" onClick={onAskAgent}>
            {t('publish.askAgent')}
          </Button>
        )}
      </Alert>
    </div>
  )
}
