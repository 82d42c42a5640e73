/*
 * Chooses the page of the agent settings from the `agent` id. No id gives the overview, the two
 * fixed ids give their own pages, a runtime id gives the detail page, and other ids end at a
 * screen that offers the way back.
 */
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { SettingsDetailHeader } from '../parts/settings-layout.tsx'
import type { SectionProps } from '../section-props.ts'
import { AgentInstructionsPage } from './agent-instructions-page.tsx'
import { AgentsOverview, BUILT_IN_AGENT_ID, INSTRUCTIONS_AGENT_ID } from './agents-overview.tsx'
import { BuiltInAgentPage } from './built-in-agent-page.tsx'
import { CodingAgentDetail } from './coding-agents/coding-agent-detail.tsx'
import './texts.ts'

export function AgentsSection({ agent, onOpenAgent, onOpenSection }: SectionProps) {
  const back = () => onOpenAgent()
  if (agent === undefined) return <AgentsOverview onOpen={onOpenAgent} />
  if (agent === INSTRUCTIONS_AGENT_ID) return <AgentInstructionsPage onBack={back} />
  if (agent === BUILT_IN_AGENT_ID)
    return <BuiltInAgentPage onBack={back} onManageModels={() => onOpenSection('providers')} />
  // Serves two places: ids that fail the runtime check end here, and the detail page receives the
  // same screen for its own use.
  const notFound = <AgentNotFound onBack={back} />
  if (!isAgentRuntimeId(agent)) return notFound
  // The key makes React mount a new page when the id changes, so state kept for one agent does not
  // carry over to the next.
  return <CodingAgentDetail key={agent} id={agent} notFound={notFound} onBack={back} />
}

function AgentNotFound({ onBack }: { onBack: () => void }) {
  return (
    <>
      <SettingsDetailHeader
        title={t('settings.agents.notFound')}
        backLabel={t('settings.agents.back')}
        onBack={onBack}
      />
      <div>
        <Button onClick={onBack}>{t('settings.agents.back')}</Button>
      </div>
    </>
  )
}
