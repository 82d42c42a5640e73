import { useState } from 'react'
import type { CatalogModel } from '../../widgets/models/catalog-model.ts'
import type { ModelSettings } from '../../widgets/models/model-choice.ts'
import { ModelSelector } from '../../widgets/models/model-selector.tsx'
import { Section } from './section.tsx'

const MODELS: CatalogModel[] = [
  model('anthropic', 'Anthropic', 'claude-opus-4-8', 'Claude Opus 4.8'),
  model(
    'anthropic',
    'Anthropic',
    'claude-haiku',
    'Claude Haiku with a name that is far too long for its row',
  ),
  model('openai', 'OpenAI', 'gpt-5.5', 'GPT-5.5'),
  model('openrouter', 'OpenRouter', 'moonshotai/kimi-k2.6', 'moonshotai/kimi-k2.6'),
  ...Array.from({ length: 12 }, (_, at) => model('mistral', 'Mistral', `small-${at}`, `Mistral Small ${at}`)),
  {
    ...model('codex-cli', 'Codex', 'gpt-6.1-sol', 'GPT-6.1 Sol'),
    reasoningLevels: [],
    nativeReasoningLevels: ['low', 'medium', 'high', 'ultra'],
    fastMode: true,
  },
]

function model(provider: string, providerName: string, id: string, name: string): CatalogModel {
  const reasoningLevels: CatalogModel['reasoningLevels'] =
    provider === 'anthropic' ? ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] : ['off', 'high']
  return { provider, providerName, id, name, reasoningLevels }
}

export function ModelSamples() {
  const [chosen, setChosen] = useState<ModelSettings>({ value: MODELS[0], reasoningLevel: 'high' })
  const change = (next: ModelSettings) => setChosen({ ...chosen, ...next })
  const selector = {
    ...chosen,
    models: MODELS,
    onChange: (value: CatalogModel, reasoningLevel: ModelSettings['reasoningLevel'], level?: string) =>
      setChosen({ value, reasoningLevel, nativeReasoningLevel: level }),
    onReasoningChange: (reasoningLevel: ModelSettings['reasoningLevel']) => change({ reasoningLevel }),
    onNativeReasoningChange: (nativeReasoningLevel: string) => change({ nativeReasoningLevel }),
    onFastModeChange: (fastMode: boolean) => change({ fastMode }),
  }
  const empty = { ...selector, models: [], value: undefined }
  return (
    <Section title="Model selector">
      <div className="kit-row">
        <ModelSelector {...selector} placement="below" />
        <ModelSelector {...selector} variant="canvas" />
      </div>
      <div className="kit-row">
        <ModelSelector {...empty} />
        <ModelSelector {...empty} status="loading" />
        <ModelSelector {...empty} status="error" />
        <ModelSelector {...empty} variant="canvas" />
      </div>
    </Section>
  )
}
