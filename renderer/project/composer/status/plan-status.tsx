import type { AgentPlan } from '#shared/agent/turns.ts'
import { t } from '../../../i18n/translate.ts'
import { CheckIcon, ChevronDownIcon, CircleDotIcon, CircleIcon } from '../../../ui/icons/icon-set.tsx'
import '../texts.ts'
import './plan-status.css'

const STEP_ICONS = { completed: CheckIcon, in_progress: CircleDotIcon, pending: CircleIcon }

/** The running turn's current plan step. The whole plan shows on hover or focus. */
export function PlanStatus({ plan }: { plan: AgentPlan | undefined }) {
  if (!plan || plan.steps.length === 0) return null
  const { steps, explanation } = plan
  const current = currentPlanStepIndex(plan)
  const completed = steps.filter(({ status }) => status === 'completed').length
  const SummaryIcon = completed === steps.length ? CheckIcon : CircleDotIcon
  return (
    <div className="plan-status">
      {/* eslint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the focus shows the details */}
      <div className="plan-status-summary" tabIndex={0}>
        <SummaryIcon size="sm" />
        <span>
          {current === -1
            ? t('planStatus.completed', { completed, total: steps.length })
            : t('planStatus.step', { current: current + 1, total: steps.length, step: steps[current]!.step })}
        </span>
        <ChevronDownIcon size="xs" />
      </div>
      <div className="plan-status-details">
        {explanation && <p>{explanation}</p>}
        <ol>
          {steps.map(({ step, status }, at) => {
            const StepIcon = STEP_ICONS[status]
            return (
              <li key={at} className={`plan-status-step plan-${status}`}>
                <StepIcon size="sm" />
                <span>{step}</span>
              </li>
            )
          })}
        </ol>
      </div>
    </div>
  )
}

/** -1 once nothing is left to do. */
export function currentPlanStepIndex({ steps }: AgentPlan): number {
  const running = steps.findIndex(({ status }) => status === 'in_progress')
  return running === -1 ? steps.findIndex(({ status }) => status === 'pending') : running
}
