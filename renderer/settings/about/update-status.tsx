import type { DesktopUpdateStatus, UpdateFailure } from '#shared/desktop/update-state.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import { installingUpdateText } from '../../shell/sidebar/use-update-state.ts'
import { useCopied } from '../../ui/behavior/use-copied.ts'
import { CloudIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { Disclosure } from '../../ui/kit/folding.tsx'
import { Badge } from '../../ui/kit/marks.tsx'
import { ProgressBar, Spinner } from '../../ui/kit/waiting.tsx'
import './texts.ts'
import { updateErrorText } from './update-error-text.ts'

const DETAILS_COPIED_TIME = 2000

/** Where the desktop's updater stands, and its next step. Nothing in a plain browser. */
export function UpdateStatus({ status = { type: 'idle' } }: { status: DesktopUpdateStatus | undefined }) {
  const updates = desktopBridge()?.updates
  if (!updates) return null
  // The updater reports a failed step through its state.
  const start = (step: UpdateFailure['retry']) => () => void updates[step]?.().catch(() => {})

  switch (status.type) {
    case 'available':
      return (
        <>
          <Badge tone="ink">{t('settings.about.available', { version: status.version })}</Badge>
          <Button variant="primary" onClick={start('download')}>
            {t('settings.about.download')}
          </Button>
        </>
      )
    case 'downloading': {
      const label = t('settings.about.downloading', { percent: status.percent })
      return (
        <div className="about-update-progress settings-muted" role="status">
          <ProgressBar value={status.percent / 100} label={label} />
          {label}
        </div>
      )
    }
    case 'ready':
      return (
        <>
          <Badge tone="success">{t('settings.about.ready', { version: status.version })}</Badge>
          <Button variant="primary" onClick={start('install')}>
            {t('settings.about.restart')}
          </Button>
        </>
      )
    case 'installing':
      return (
        <span className="settings-muted" role="status">
          {installingUpdateText()}
        </span>
      )
    case 'error':
      return (
        <>
          <Badge tone="danger">{updateErrorText(status).title}</Badge>
          <Button onClick={start(status.retry)}>{t('common.tryAgain')}</Button>
        </>
      )
    default:
      return (
        <>
          {status.type === 'up-to-date' && <Badge tone="success">{t('settings.about.upToDate')}</Badge>}
          {status.type === 'checking' && <Spinner label={t('settings.about.checking')} />}
          <Button
            icon={<CloudIcon size="sm" />}
            disabled={status.type === 'checking'}
            onClick={start('check')}
          >
            {t('settings.about.check')}
          </Button>
        </>
      )
  }
}

interface UpdateErrorProps {
  failure: UpdateFailure
  version: string
  onOpenNetwork: () => void
}

export function UpdateError({ failure, version, onOpenNetwork }: UpdateErrorProps) {
  const { phase, code, detail, dataSafe } = failure
  const { copiedId, copy } = useCopied(DETAILS_COPIED_TIME)
  const report = [`Brivalto ${version}`, `Update ${phase}/${code}`, detail].join('\n')
  return (
    <div className="about-update-error" role="alert">
      <p>{updateErrorText(failure).message}</p>
      {dataSafe && <p className="settings-muted">{t('settings.about.dataSafe')}</p>}
      <Disclosure summary={t('common.technicalDetails')}>
        <code>{detail}</code>
      </Disclosure>
      <div className="settings-group-actions">
        {code === 'network' && (
          <Button size="sm" onClick={onOpenNetwork}>
            {t('settings.about.networkSettings')}
          </Button>
        )}
        <Button size="sm" variant="ghost" onClick={() => copy(report)}>
          {t(copiedId === report ? 'common.copied' : 'common.copyDetails')}
        </Button>
      </div>
    </div>
  )
}
