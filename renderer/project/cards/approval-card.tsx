import { useState, type ReactNode } from 'react'
import type { ApprovalDecision, ApprovalRequest } from '#shared/agent/requests.ts'
import { t } from '../../i18n/translate.ts'
import { preferredScrollBehavior } from '../../ui/behavior/scroll-behavior.ts'
import { ArrowDownIcon, TerminalIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { CodeBlock } from '../../ui/kit/code-block.tsx'
import { useInView } from '../../widgets/media/use-near-viewport.ts'
import { approvalLines, approvalTitle, approvalWords } from './approval-texts.ts'
import './cards.css'
import './texts.ts'
import { visibleRequest } from './visible-request.ts'

interface ApprovalCardProps {
  approval: { requestId: string; request: ApprovalRequest }
  agentName?: string
  /** How many more requests wait behind this one. */
  waiting: number
  /** Resolves to true when the answer was accepted; the card then disappears with its request. */
  decide: (decision: ApprovalDecision) => Promise<boolean>
}

/** The agent asks for a permission and waits for the answer. */
export function ApprovalCard({ approval, agentName, waiting, decide }: ApprovalCardProps) {
  const { requestId } = approval
  const request = visibleRequest(approval.request)
  const [decided, setDecided] = useState<string>()
  const busy = decided === requestId
  const send = async (decision: ApprovalDecision) => {
    if (busy) return
    setDecided(requestId)
    let taken = false
    try {
      taken = await decide(decision)
    } finally {
      if (!taken) setDecided(undefined)
    }
  }
  return (
    <section className="ask-card" aria-label={t('approval.label')}>
      <header>
        <TerminalIcon />
        <span>{approvalTitle(request, agentName)}</span>
        {waiting > 0 && <small>{t('approval.waiting', { count: waiting })}</small>}
      </header>
      <ApprovalBody request={request} />
      <ApprovalFooter key={requestId}>
        {approvalChoices(request).map(({ decision, label }, at) => (
          <Button
            key={decision}
            size="sm"
            variant={at === 0 ? 'primary' : decision === 'deny' ? 'ghost' : 'secondary'}
            disabled={busy}
            aria-description={decision === 'deny' ? undefined : approvalWords(request)}
            onClick={() => send(decision)}
          >
            {t(label)}
          </Button>
        ))}
      </ApprovalFooter>
    </section>
  )
}

/** Says that a long request goes on, until its end has been in sight. */
function ApprovalFooter({ children }: { children: ReactNode }) {
  const [end, setEnd] = useState<HTMLElement | null>(null)
  const isRead = useInView(end, '0px')
  const scroll = () => {
    const card = end!.parentElement!
    card.scrollBy({ top: card.clientHeight / 2, behavior: preferredScrollBehavior() })
  }
  return (
    <>
      <footer>
        {children}
        {end && !isRead && (
          <Button size="sm" variant="ghost" className="approval-more" onClick={scroll}>
            <ArrowDownIcon size="sm" />
            {t('approval.moreBelow')}
          </Button>
        )}
      </footer>
      <span ref={setEnd} className="approval-end" />
    </>
  )
}

function approvalChoices({ pluginAccess, always }: ApprovalRequest) {
  const deny = { decision: 'deny', label: 'approval.deny' } as const
  if (pluginAccess) {
    return [
      { decision: 'allow-always', label: 'pluginAccess.allowRemember' } as const,
      { decision: 'allow', label: 'pluginAccess.allowOnce' } as const,
      deny,
    ]
  }
  const allow = { decision: 'allow', label: 'approval.allow' } as const
  if (!always) return [allow, deny]
  const label = always.scope === 'saved' ? 'approval.alwaysAllow' : 'approval.allowSession'
  return [allow, { decision: 'allow-always', label } as const, deny]
}

function ApprovalBody({ request }: { request: ApprovalRequest }) {
  return approvalLines(request).map(({ text, code, isBlock }) =>
    isBlock ? (
      <CodeBlock key={code} code={code!} />
    ) : (
      <p key={`${text} ${code}`}>
        {text} {code && <code>{code}</code>}
      </p>
    ),
  )
}
