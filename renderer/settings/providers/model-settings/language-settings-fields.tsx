/*
 * Edits what a custom model needs for language use: protocol, base URL, token limits, abilities
 * and reasoning levels. The values live on the model, and the handlers pass a whole new model
 * upward. A limit changed by hand leaves automaticFields, and a button puts the reported fields
 * back and applies the provider's values again. A new protocol or base URL goes through
 * resetModelReasoning, because the reasoning settings depend on the endpoint. The reasoning part
 * shows while model.reasoning is on and works either from the automatic level map or from a custom
 * one that replaces it.
 */
import { Fragment } from 'react'
import { AGENT_REASONING_LEVELS, type AgentReasoningLevel } from '#shared/core/contracts.ts'
import type {
  CustomProviderModel,
  DiscoveredLanguageField,
  DiscoveredModel,
} from '#shared/models/custom-provider.ts'
import {
  automaticThinkingLevelMap,
  supportedReasoningLevels,
  type ThinkingLevelMap,
} from '#shared/models/reasoning.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { TextInput } from '../../../ui/kit/fields.tsx'
import { reasoningLevelLabel } from '../../../widgets/models/catalog-model.ts'
import {
  applyReportedFields,
  MAX_CONTEXT_WINDOW,
  MAX_LEVEL_PARAMETER,
  MODEL_API_LABELS,
  resetModelReasoning,
} from '../custom-provider/model-rows.ts'
import { optionsOf, SelectField, TextField } from '../form-parts.tsx'
import { FoldedFields, NumberField } from './setting-fields.tsx'
import './texts.ts'
import '../models/texts.ts'

interface ModelProps {
  model: CustomProviderModel
  onChange: (model: CustomProviderModel) => void
}

/**
 * Derived from the names of the discoverable fields, so an override can touch just those fields
 * that a provider may also report.
 */
type Limits = Pick<CustomProviderModel, DiscoveredLanguageField>

export function LanguageSettingsFields({
  model,
  discovered,
  onChange,
}: ModelProps & { discovered: DiscoveredModel | undefined }) {
  // Names of the fields that follow the provider. A missing list counts as none, so the fields are
  // then treated as set by hand.
  const automatic = model.automaticFields ?? []
  /** A field that is set by hand stops following what the provider reports. */
  const override = (fields: Partial<Limits>) =>
    onChange({ ...model, ...fields, automaticFields: automatic.filter((field) => !(field in fields)) })
  // A report counts only if it was made for the protocol now chosen. After a switch to another
  // protocol this is empty and the button to restore the reported values goes away.
  const reported = discovered?.api === model.api ? (discovered.reportedFields ?? []) : []
  // Reported fields that no longer follow the report. With contextWindow and maxTokens reported
  // and only maxTokens automatic, this holds contextWindow and the button appears.
  const overridden = reported.filter((field) => !automatic.includes(field))
  // The restore button marks the overridden fields as automatic before it calls
  // applyReportedFields, so the model that function receives already lists them as following the
  // report. A cleared base URL is stored as undefined and not as an empty string.
  return (
    <>
      <SelectField
        label={t('customProvider.languageProtocol')}
        value={model.api}
        options={optionsOf<string>(MODEL_API_LABELS)}
        onChange={(api) => onChange(resetModelReasoning(model, api))}
      />
      <TextField
        type="url"
        label={t('customProvider.languageBaseUrl')}
        placeholder={t('customProvider.useProviderBaseUrl')}
        value={model.baseUrl ?? ''}
        onChange={(baseUrl) => onChange(resetModelReasoning({ ...model, baseUrl: baseUrl || undefined }))}
      />
      <LanguageLimitFields model={model} onChange={override} />
      {discovered && overridden.length > 0 && (
        <div>
          <Button
            size="sm"
            onClick={() =>
              onChange(
                applyReportedFields({ ...model, automaticFields: [...automatic, ...overridden] }, discovered),
              )
            }
          >
            {t('customProvider.useFetchedCapabilities')}
          </Button>
        </div>
      )}
      {model.reasoning && <ReasoningFields model={model} onChange={onChange} />}
    </>
  )
}

/**
 * Calls onChange with just the field that changed. LanguageSettingsFields relies on this, since it
 * takes each key present in the patch as set by hand, even when the value is false or NaN. The
 * upper bound for output tokens is the current context window, and while that field is blank the
 * bound is blank too.
 */
export function LanguageLimitFields({
  model,
  onChange,
}: {
  model: Limits
  onChange: (fields: Partial<Limits>) => void
}) {
  return (
    <>
      <div className="provider-field-pair">
        <NumberField
          label={t('models.contextWindow')}
          min={1}
          max={MAX_CONTEXT_WINDOW}
          value={model.contextWindow}
          onChange={(contextWindow) => onChange({ contextWindow })}
        />
        <NumberField
          label={t('models.maxOutputTokens')}
          min={1}
          max={model.contextWindow}
          value={model.maxTokens}
          onChange={(maxTokens) => onChange({ maxTokens })}
        />
      </div>
      <div className="model-settings-checks">
        <Checkbox
          label={t('models.reasoning')}
          checked={model.reasoning}
          onChange={(reasoning) => onChange({ reasoning })}
        />
        <Checkbox
          label={t('models.imageInput')}
          checked={model.supportsImages}
          onChange={(supportsImages) => onChange({ supportsImages })}
        />
      </div>
    </>
  )
}

/**
 * Text keys that tell where the automatic levels come from. The chosen text follows the joined
 * level labels in the hint, and none also serves a model without reasoningCapabilities.
 */
const LEVEL_SOURCES = {
  provider: 'customProvider.fromProvider',
  catalog: 'customProvider.fromCatalog',
  none: 'customProvider.defaultLevels',
}

function ReasoningFields({ model, onChange }: ModelProps) {
  // The presence of a map is what makes the mode custom; no separate flag is stored.
  const custom = model.thinkingLevelMap
  // Without a map from the capabilities this is empty, and supportedReasoningLevels then decides
  // which levels count as on.
  const automatic = automaticThinkingLevelMap(model.reasoningCapabilities) ?? {}
  // Passing undefined returns to automatic mode and discards the person's own levels. Choosing
  // custom again starts afresh from the automatic ones.
  const setLevels = (thinkingLevelMap: ThinkingLevelMap | undefined) =>
    onChange({ ...model, thinkingLevelMap })
  return (
    <FoldedFields summary={t('customProvider.reasoningSettings')}>
      {model.api === 'anthropic-messages' && (
        <SelectField
          label={t('customProvider.thinkingMode')}
          value={model.thinkingMode ?? 'automatic'}
          options={optionsOf({
            automatic: t('customProvider.automatic'),
            adaptive: t('customProvider.adaptiveThinking'),
            budget: t('customProvider.budgetThinking'),
          })}
          onChange={(thinkingMode) => onChange({ ...model, thinkingMode })}
        />
      )}
      <SelectField
        label={t('customProvider.reasoningLevels')}
        hint={
          custom
            ? t('customProvider.levelsHint')
            : levelsOf(automatic).map(reasoningLevelLabel).join(' · ') +
              t(LEVEL_SOURCES[model.reasoningCapabilities?.source ?? 'none'])
        }
        value={custom ? 'custom' : 'automatic'}
        options={optionsOf({ automatic: t('customProvider.automatic'), custom: t('models.filter.custom') })}
        onChange={(mode) => setLevels(mode === 'custom' ? customReasoningLevelMap(automatic) : undefined)}
      />
      {custom && <LevelRows automatic={automatic} custom={custom} onChange={setLevels} />}
    </FoldedFields>
  )
}

interface LevelRowsProps {
  automatic: ThinkingLevelMap
  custom: ThinkingLevelMap
  onChange: (levels: ThinkingLevelMap) => void
}

function LevelRows({ automatic, custom, onChange }: LevelRowsProps) {
  // Custom entries win over automatic ones, and a level the custom map does not mention falls back
  // to the automatic entry.
  const enabled = levelsOf({ ...automatic, ...custom })
  return (
    <div className="model-settings-levels">
      {AGENT_REASONING_LEVELS.map((level) => {
        const label = reasoningLevelLabel(level)
        const isOn = enabled.includes(level)
        // The parameter a level gets when it is ticked. Both a missing and a null automatic entry
        // fall through to the default.
        const usual = automatic[level] ?? defaultParameter(level)
        // Unticking stores null instead of removing the key, because a removed key would let the
        // automatic entry show through the merge and could turn the level on again. An emptied
        // text field stores an empty string, which the fallback to the usual parameter does not
        // replace, so the person can clear the text and type another.
        return (
          <Fragment key={level}>
            <Checkbox
              label={label}
              checked={isOn}
              onChange={(on) => onChange({ ...custom, [level]: on ? usual : null })}
            />
            <TextInput
              size="sm"
              aria-label={t('customProvider.levelParameter', { level: label })}
              placeholder={defaultParameter(level)}
              maxLength={MAX_LEVEL_PARAMETER}
              spellCheck={false}
              disabled={!isOn}
              value={isOn ? (custom[level] ?? usual) : ''}
              onChange={(event) => onChange({ ...custom, [level]: event.target.value })}
            />
          </Fragment>
        )
      })}
    </div>
  )
}

/** The automatic levels written out, as the start of the person's own. */
function customReasoningLevelMap(automatic: ThinkingLevelMap): ThinkingLevelMap {
  // Each level gets an entry, either its parameter or null for off, so the custom map does not
  // lean on the automatic one later. An enabled off level without a parameter of its own is
  // written as none, and an enabled high level as high.
  const enabled = levelsOf(automatic)
  return Object.fromEntries(
    AGENT_REASONING_LEVELS.map((level) => [
      level,
      enabled.includes(level) ? (automatic[level] ?? defaultParameter(level)) : null,
    ]),
  )
}

/**
 * Reasoning is passed as true because these fields are shown only for a model that has it on; the
 * map alone then decides the result.
 */
function levelsOf(thinkingLevelMap: ThinkingLevelMap) {
  return supportedReasoningLevels({ reasoning: true, thinkingLevelMap })
}

/**
 * A level is sent under its own name except off, whose parameter is none. The same text is the
 * placeholder of the level's input.
 */
function defaultParameter(level: AgentReasoningLevel) {
  return level === 'off' ? 'none' : level
}
