import { Component, type ErrorInfo, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { WarningIcon } from '../icons/icon-set.tsx'
import { Button } from '../kit/button.tsx'
import { EmptyState } from '../kit/messages.tsx'
import '../kit/texts.ts'

interface ErrorBoundaryProps {
  /** What failed, as the person knows it. */
  label: string
  /** Changing it clears the error and renders the content again. */
  resetKey?: unknown
  onHome?: () => void
  homeLabel?: string
  children: ReactNode
}

interface ErrorBoundaryState {
  error?: Error
  resetKey?: unknown
}

/** Contains a render error within this part of the window. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state: ErrorBoundaryState = { resetKey: this.props.resetKey }

  static getDerivedStateFromError(error: unknown): ErrorBoundaryState {
    return { error: error instanceof Error ? error : new Error(String(error)) }
  }

  static getDerivedStateFromProps({ resetKey }: ErrorBoundaryProps, state: ErrorBoundaryState) {
    return Object.is(resetKey, state.resetKey) ? null : { error: undefined, resetKey }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error(`${this.props.label} failed`, error, componentStack)
  }

  override render() {
    const { error } = this.state
    const { label, onHome, homeLabel = t('errorBoundary.back'), children } = this.props
    if (!error) return children
    const retry = () => (isFailedImport(error) ? location.reload() : this.setState({ error: undefined }))
    return (
      <div className="pane-error-boundary">
        <EmptyState
          fill
          tone="error"
          icon={<WarningIcon size="lg" />}
          title={t('errorBoundary.failed', { label })}
          description={t('errorBoundary.hint')}
          details={error.message}
          action={
            <>
              <Button variant="primary" onClick={retry}>
                {t('errorBoundary.retry')}
              </Button>
              {onHome && (
                <Button
                  onClick={() => {
                    onHome()
                    retry()
                  }}
                >
                  {homeLabel}
                </Button>
              )}
            </>
          }
        />
      </div>
    )
  }
}

/** React keeps a failed import, and once the interface was built again, only a reload finds its new files. */
function isFailedImport({ message }: Error): boolean {
  return /dynamically imported module|Importing a module script|Unable to preload/.test(message)
}
