/*
 * Shows how much of a cloud allowance is left, as a line of text, a meter, a detailed row and a
 * compact summary. The two larger views share the meter and the note on resets, while amounts and
 * units are worded by the helpers of `cloud-quota.ts`. Nothing here fetches or keeps state:
 * everything follows from the connection or quota passed in. Unknown amounts arrive as null and
 * lead to other wording or to no meter.
 */
import type { CloudConnectionState, CloudQuota } from '#shared/media/model3d/cloud-models.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import '../agent-usage/agent-usage.css' // an allowance and an agent's limits look alike
import './cloud-quota.css'
import { formatQuotaAmount, formatQuotaReset, hasEnoughCloudCredits, quotaUnit } from './cloud-quota.ts'
import './texts.ts'

/** What is left today, or why that can't be told, in one line. */
export function cloudQuotaText(connection: CloudConnectionState | undefined): string {
  // A connection that is still undefined reads the same as one without an account.
  if (!connection || connection.availability === 'sign_in_required') return t('quota.signIn')
  const { availability, message, quota } = connection
  if (availability === 'unavailable') return message ?? t('quota.temporarilyUnavailable')
  // Past this check `remaining` is a number, so the unit below can agree with it.
  if (!quota || quota.personal.remaining === null) return t('quota.quotaUnavailable')
  return t('quota.leftToday', {
    amount: remainingAmount(quota),
    unit: quotaUnit(quota, quota.personal.remaining),
  })
}

interface CloudQuotaMeterProps {
  balance: CloudQuota['personal']
  label: string
}

export function CloudQuotaMeter({ balance: { remaining, limit }, label }: CloudQuotaMeterProps) {
  // Without a positive limit there is no share to draw, and a limit of zero would divide by zero
  // below.
  if (limit === null || limit <= 0 || remaining === null) return null
  // Keeps the bar and `aria-valuenow` within the range: 120 left of 100 fills 100%, and -5 left
  // gives 0%.
  const value = Math.max(0, Math.min(remaining, limit))
  return (
    <div
      className="ui-progress ui-progress-ink cloud-quota-meter"
      role="meter"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={limit}
      aria-valuenow={value}
    >
      <span style={{ width: `${(value / limit) * 100}%` }} />
    </div>
  )
}

/** The allowance on the cloud provider's page. */
export function CloudQuotaDetails({ quota }: { quota: CloudQuota }) {
  // Serves both as the heading and inside the meter's accessible label.
  const title = t(quota.unit === 'credits' ? 'quota.dailyCredits' : 'quota.dailyQuota')
  return (
    <div className="cloud-quota-details">
      <div className="cloud-quota-row">
        <div>
          <strong>{title}</strong>
          <span>
            {remainingAmount(quota)} {quotaUnit(quota, quota.personal.limit ?? quota.personal.remaining)}
          </span>
        </div>
        <CloudQuotaMeter balance={quota.personal} label={t('quota.remaining', { label: title })} />
        <QuotaNote quota={quota} />
      </div>
    </div>
  )
}

interface CloudQuotaSummaryProps {
  cloud: CloudConnectionState | undefined
  /** What one generation costs. */
  estimatedCredits?: number
  onSignIn: () => void
}

/** The allowance in a node of the Canvas that draws on it. */
export function CloudQuotaSummary({ cloud, estimatedCredits, onSignIn }: CloudQuotaSummaryProps) {
  // An undefined connection counts as signed out here too, so the button appears beside the
  // sign-in text. The warning about too few credits needs `ready` as well, because
  // `hasEnoughCloudCredits` also returns false for the other states.
  const { availability, quota } = cloud ?? { availability: 'sign_in_required' }
  return (
    <div className="canvas-cloud-quota nodrag nopan">
      <div className="canvas-cloud-quota-summary">
        <span>{cloudQuotaText(cloud)}</span>
        {estimatedCredits !== undefined && (
          <span className="canvas-cloud-cost">
            {t('quota.perGeneration', {
              credits: formatQuotaAmount(estimatedCredits),
              count: estimatedCredits,
            })}
          </span>
        )}
        {availability === 'sign_in_required' && (
          <Button size="sm" onClick={onSignIn}>
            {t('common.signIn')}
          </Button>
        )}
      </div>
      {cloud && availability === 'ready' && !hasEnoughCloudCredits(cloud, estimatedCredits) && (
        <p className="cloud-quota-note" role="status">
          {t('quota.notEnough')}
        </p>
      )}
      {quota && (
        <>
          <CloudQuotaMeter balance={quota.personal} label={t('quota.allowanceRemaining')} />
          <QuotaNote quota={quota} />
        </>
      )}
    </div>
  )
}

/**
 * Tells when the allowance resets and, if more than zero is reserved, how much is held.
 */
function QuotaNote({ quota }: { quota: CloudQuota }) {
  const { reserved } = quota.personal
  const held = { amount: formatQuotaAmount(reserved), unit: quotaUnit(quota, reserved) }
  return (
    <p className="cloud-quota-note">
      {t('quota.resets', { time: formatQuotaReset(quota) })}
      {reserved > 0 && t('quota.held', held)}
    </p>
  )
}

function remainingAmount({ personal: { remaining, limit } }: CloudQuota) {
  // With 12.5 left of 100 this gives "12.5 / 100", and without a limit just "12.5". A null
  // `remaining` becomes the wording for an unavailable amount.
  return limit === null
    ? formatQuotaAmount(remaining)
    : `${formatQuotaAmount(remaining)} / ${formatQuotaAmount(limit)}`
}
