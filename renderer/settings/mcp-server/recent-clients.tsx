/*
 * Lists the agents that connected lately, with a readable name, the time of last use, the number
 * of calls and whether they are connected now. The two helpers that make the name and the time are
 * exported and need no rendering, so tests call them directly.
 */
import type { RecentClient } from '#shared/mcp/api.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { Badge } from '../../ui/kit/marks.tsx'
import { SettingsGroup, SettingsRow } from '../parts/settings-layout.tsx'
import './texts.ts'

/**
 * Lengths in seconds, longest first. The order matters, because the search takes the first unit
 * that fits.
 */
const UNITS = [
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
] as const

/**
 * Rows are keyed by the name as it was reported, so names have to be unique in the list. Two names
 * may still share a label.
 */
export function RecentMcpClients({ clients }: { clients: readonly RecentClient[] }) {
  return (
    <SettingsGroup title={t('externalAgents.recent')}>
      {clients.map(({ name, lastUsedAt, calls, active }) => (
        <SettingsRow
          key={name}
          title={mcpClientLabel(name)}
          description={t('externalAgents.recentDetail', { time: relativeTimeText(lastUsedAt), count: calls })}
        >
          <Badge tone={active ? 'success' : 'outline'}>
            {t(active ? 'externalAgents.online' : 'externalAgents.offline')}
          </Badge>
        </SettingsRow>
      ))}
    </SettingsGroup>
  )
}

/**
 * Matches part of the name in either case, so "Codex CLI" becomes "Codex". A name that matches
 * neither is returned unchanged.
 */
export function mcpClientLabel(name: string): string {
  const lower = name.toLowerCase()
  if (lower.includes('claude')) return 'Claude Code'
  return lower.includes('codex') ? 'Codex' : name
}

/** "now", "5 minutes ago" or "yesterday". */
export function relativeTimeText(time: string, now = Date.now()): string {
  // Negative for the past, which is what makes the formatter say "ago".
  const seconds = Math.round((Date.parse(time) - now) / 1000)
  // Under a minute no unit fits. Dividing by Infinity then gives zero, so 30 seconds ago reads as
  // "now" instead of counting seconds.
  const [unit, length] = UNITS.find(([, each]) => Math.abs(seconds) >= each) ?? ['second', Infinity]
  // A whole number, since `Math.round` gives -0, which would read as "0 seconds ago".
  const amount = Math.round(seconds / length) + 0
  // `numeric: 'auto'` allows words in place of numbers: -1 day reads as "yesterday". `time` must
  // be a date that can be parsed, since `format` throws on NaN.
  return new Intl.RelativeTimeFormat(currentLanguage, { numeric: 'auto' }).format(amount, unit)
}
