import { useEffect, useRef, useState } from 'react'
import type { ContextUsage, ResponseFigures } from '#shared/agent/conversation-view.ts'
import { t } from '../../../i18n/translate.ts'
import { ProgressBar } from '../../../ui/kit/waiting.tsx'
import { Popover } from '../../../ui/overlays/popover.tsx'
import { AgentUsageDetails } from '../../../widgets/agent-usage/agent-usage.tsx'
import '../texts.ts'
import './composer-status.css'
import { contextPercentText, formatTokenCount, shownPercent } from './context-usage.ts'
import '../../../widgets/agent-usage/texts.ts'

/** The pointer may cross the gap between the ring and its details. */
const CLOSE_DELAY = 150

/** How full the context is, with details on hover or focus. */
export function ComposerStatus({ usage }: { usage: ContextUsage | undefined }) {
  const ring = useRef<HTMLButtonElement>(null)
  const [isOpen, setOpen] = useState(false)
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(closing.current), [])
  if (!usage) return null

  const { limits = [], lastResponse, tokens, contextWindow } = usage
  const percent = usage.percent ?? undefined
  if (percent === undefined && limits.length === 0 && !lastResponse) return null
  const used =
    percent === undefined
      ? undefined
      : t('composerStatus.contextUsed', { percent: contextPercentText(percent) })
  const hover = {
    onPointerEnter: () => {
      clearTimeout(closing.current)
      setOpen(true)
    },
    onPointerLeave: () => {
      closing.current = setTimeout(() => setOpen(false), CLOSE_DELAY)
    },
  }
  return (
    <span className="composer-status" role="group" aria-label={t('composerStatus.label')}>
      <button
        ref={ring}
        type="button"
        className="icon-button composer-status-context"
        aria-label={used ?? t(limits.length > 0 ? 'agentUsage.title' : 'composerStatus.details')}
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        {...hover}
      >
        <ContextUsageRing percent={shownPercent(usage)} />
      </button>
      <Popover
        open={isOpen}
        onClose={() => setOpen(false)}
        anchor={ring}
        placement="top"
        className="composer-status-popover"
        label={t('composerStatus.details')}
      >
        <div {...hover}>
          {percent !== undefined && used && (
            <section>
              <header>
                <strong>{used}</strong>
                {tokens !== null && (
                  <span>
                    ~{formatTokenCount(tokens)} / {formatTokenCount(contextWindow)}
                  </span>
                )}
              </header>
              <ProgressBar value={percent / 100} label={used} />
            </section>
          )}
          {lastResponse && <LastResponse figures={lastResponse} />}
          {limits.length > 0 && (
            <section>
              <strong>{t('agentUsage.title')}</strong>
              <AgentUsageDetails limits={limits} />
            </section>
          )}
        </div>
      </Popover>
    </span>
  )
}

function LastResponse({ figures }: { figures: ResponseFigures }) {
  const { outputTokens, tokensPerSecond, speedScope, cacheHitPercent, cacheScope } = figures
  return (
    <section className="composer-status-response">
      <span>{t('composerStatus.lastResponse', { tokens: formatTokenCount(outputTokens) })}</span>
      {tokensPerSecond !== undefined && (
        <span title={t(speedScope === 'turn' ? 'composerStatus.speedHintTurn' : 'composerStatus.speedHint')}>
          {t('composerStatus.speed', { value: tokensPerSecond })}
        </span>
      )}
      {cacheHitPercent !== undefined && (
        <span title={t(cacheScope === 'turn' ? 'composerStatus.cacheHintTurn' : 'composerStatus.cacheHint')}>
          {t('composerStatus.cache', { percent: cacheHitPercent })}
        </span>
      )}
    </section>
  )
}

const FILL = { radius: 2.5, length: 2 * Math.PI * 2.5 }

/** A small pie that fills up. */
export function ContextUsageRing({ percent }: { percent: number }) {
  return (
    <svg width="14" height="14" viewBox="0 0 14 14" fill="none" stroke="currentColor" aria-hidden>
      <circle cx="7" cy="7" r="6" strokeWidth="1.25" />
      <circle
        cx="7"
        cy="7"
        r={FILL.radius}
        strokeWidth="5"
        strokeDasharray={`${(percent / 100) * FILL.length} ${FILL.length}`}
        transform="rotate(-90 7 7)"
      />
    </svg>
  )
}
