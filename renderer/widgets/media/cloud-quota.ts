/*
 * Interprets and formats a cloud allowance for display. One function first narrows the connection
 * to the account in use, another decides whether its credits cover a cost, and the rest turn
 * amounts, units and reset times into text in the current language.
 */
import type { CloudConnectionState, CloudQuota } from '#shared/media/model3d/cloud-models.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { translate } from '../../i18n/translate.ts'
import './texts.ts'

/**
 * The count lets the translation choose a form, and an unknown amount counts as 0.
 */
export function quotaUnit({ unit }: CloudQuota, amount: number | null): string {
  return translate(`quota.unit.${unit}`, { count: amount ?? 0 })
}

export function formatQuotaAmount(amount: number | null): string {
  if (amount === null) return translate('quota.unavailable')
  return amount.toLocaleString(currentLanguage, { maximumFractionDigits: 3 })
}

/** The service may still hold another account's allowance for a moment after a change of accounts. */
export function cloudConnectionForAccount(
  connection: CloudConnectionState | undefined,
  userId: string | undefined,
): CloudConnectionState | undefined {
  if (!connection) return undefined
  if (!userId) return { availability: 'sign_in_required' }
  // A signed-out state belongs to no account, so it passes without a match.
  if (connection.availability === 'sign_in_required' || connection.userId === userId) return connection
  return { availability: 'unavailable', message: translate('quota.checking') }
}

export function hasEnoughCloudCredits({ availability, quota }: CloudConnectionState, cost?: number): boolean {
  if (availability !== 'ready') return false
  // With no known cost, being ready is enough.
  if (cost === undefined) return true
  if (quota?.unit !== 'credits' || quota.personal.remaining === null) return false
  // Tolerates floating-point error in sums of tenths, which must not cost a generation.
  const tolerance = Number.EPSILON * Math.max(1, quota.personal.limit ?? 1)
  // With a limit of 100 the tolerance is about 2.2e-14, so 99.99999999999999 covers a cost of 100
  // but 99.9999999999999 doesn't.
  return quota.personal.remaining + tolerance >= cost
}

export function formatQuotaReset({ personal }: CloudQuota): string {
  return new Date(personal.resetsAt).toLocaleString(currentLanguage, {
    month: 'short',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
    timeZoneName: 'short',
  })
}
