/*
 * Builds the first screen of the agent settings from the built-in agent, the coding agents, the
 * questionnaire delay and the instructions. A single read of the model catalog feeds the default
 * badge, the built-in agent's summary and the default passed to the coding agent list. Opening a
 * row only reports an id through `onOpen`, and the parent decides which page that id leads to. The
 * delay row stands apart from this flow, with a read and a save of its own.
 */
import { preferredAgentModel } from '#shared/agent/agent-models.ts'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { getQuestionSettings, saveQuestionSettings } from '../../client/requests/settings.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { BrandLogoIcon } from '../../shell/sidebar/brand-logo.tsx'
import { ChevronRightIcon, FileTextIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { Badge } from '../../ui/kit/marks.tsx'
import { Select } from '../../ui/kit/select.tsx'
import type { ModelCatalogSnapshot } from '../../widgets/models/model-catalog-store.ts'
import { useModelCatalog } from '../../widgets/models/use-model-catalog.ts'
import { SettingsError, SettingsGroup, SettingsReadError, SettingsRow } from '../parts/settings-layout.tsx'
import { CodingAgentList } from './coding-agents/coding-agent-list.tsx'
import './texts.ts'

/**
 * This id and the next one travel through `onOpen` beside the ids of agent runtimes, and the
 * section compares them before it looks for a runtime. A runtime with the same id could therefore
 * never be opened.
 */
export const BUILT_IN_AGENT_ID = 'brivalto'
export const INSTRUCTIONS_AGENT_ID = 'instructions'

/** In seconds; with 0 the person answers. */
const QUESTION_DELAYS = [0, 60, 180, 300] as const

export function AgentsOverview({ onOpen }: { onOpen: (agent: string) => void }) {
  const catalog = useModelCatalog({ agentRuntimes: true })
  // The badge waits until the catalog is ready and no runtime is still loading, so it does not
  // appear while the catalog is incomplete. A default model that belongs to an agent runtime keeps
  // it off this row.
  const isDefault =
    catalog.status === 'ready' &&
    !catalog.loadingRuntimes?.length &&
    !isAgentRuntimeId(catalog.defaultModel?.provider)
  const instructions = t('settings.agents.instructions.title')
  return (
    <>
      <SettingsGroup title={t('agents.builtIn')}>
        <SettingsRow
          icon={<BrandLogoIcon size={28} />}
          title={<>Brivalto{isDefault && <Badge tone="outline">{t('agents.default')}</Badge>}</>}
          description={builtInSummary(catalog)}
          onClick={() => onOpen(BUILT_IN_AGENT_ID)}
        >
          <OpenButton name="Brivalto" onClick={() => onOpen(BUILT_IN_AGENT_ID)} />
        </SettingsRow>
      </SettingsGroup>

      <CodingAgentList defaultAgent={catalog.defaultModel?.provider} onOpen={onOpen} />

      <QuestionnaireDelayRow />

      <SettingsGroup title={t('settings.agents.instructions.group')}>
        <SettingsRow
          icon={<FileTextIcon size="lg" />}
          title={instructions}
          description={t('settings.agents.instructions.rowHint')}
          onClick={() => onOpen(INSTRUCTIONS_AGENT_ID)}
        >
          <OpenButton name={instructions} onClick={() => onOpen(INSTRUCTIONS_AGENT_ID)} />
        </SettingsRow>
      </SettingsGroup>
    </>
  )
}

/**
 * An empty list counts as "no models" only once the catalog is ready. Before that the row must not
 * claim that nothing is connected.
 */
function builtInSummary({ models, defaultModel, status }: ModelCatalogSnapshot) {
  const builtIn = models.filter(({ provider }) => !isAgentRuntimeId(provider))
  if (status === 'ready' && builtIn.length === 0) return t('agents.brivaltoNoModels')
  // With a default that belongs to an agent runtime this is `false`, so the row falls back to the
  // general summary instead of naming a model.
  const shown =
    !isAgentRuntimeId(defaultModel?.provider) && preferredAgentModel(builtIn, undefined, defaultModel)
  return shown
    ? t('settings.agents.brivaltoModel', { model: shown.name })
    : t('settings.agents.brivaltoSummary')
}

function OpenButton({ name, onClick }: { name: string; onClick: () => void }) {
  return (
    <IconButton size="sm" label={t('settings.agents.manage', { name })} onClick={onClick}>
      <ChevronRightIcon />
    </IconButton>
  )
}

function QuestionnaireDelayRow() {
  const { data, error, set } = useRead(['question-settings'], getQuestionSettings)
  const saving = useAction()
  const choose = (value: string) => {
    // The options are built from the same array, so a match exists for each value the select
    // offers. Choosing "180" finds 180, whose label counts 180 / 60 = 3 minutes.
    const delay = QUESTION_DELAYS.find((seconds) => String(seconds) === value)!
    // The reply of the save becomes the data on show. If the request fails, `set` is not reached
    // and the select keeps the old delay.
    void saving.run(async () => set(await saveQuestionSettings(delay)))
  }
  return (
    <SettingsGroup>
      <SettingsRow title={t('questionnaire.autoTitle')} description={t('questionnaire.autoHint')}>
        <Select
          size="sm"
          label={t('questionnaire.autoTitle')}
          value={String(data?.delaySeconds ?? 0)}
          options={QUESTION_DELAYS.map((seconds) => ({
            value: String(seconds),
            label:
              seconds === 0
                ? t('questionnaire.manual')
                : t('questionnaire.afterMinutes', { count: seconds / 60 }),
          }))}
          disabled={!data || saving.busy}
          onChange={choose}
        />
      </SettingsRow>
      <SettingsError error={saving.error ?? data?.problem} />
      <SettingsReadError error={error} />
    </SettingsGroup>
  )
}
