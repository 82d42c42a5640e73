/*
 * Draws the audio generation node and its settings panel: prompt, purpose, model, voice, length
 * and the generate button. The panel keeps no copy of the settings. It derives the fitting models,
 * the chosen model and the first warning from the node's data on each render, and sends edits back
 * as patches through the runtime's `onChange`. Changes of purpose or model pass through the
 * settings helpers first, because they can alter the voice and length as well.
 */
import { useState } from 'react'
import type { AudioCapabilities } from '#shared/media/audio/audio-catalog.ts'
import { AUDIO_KINDS } from '#shared/media/audio/audio-kinds.ts'
import { AUDIO_PROMPT_MAX_LENGTH } from '#shared/media/audio/audio.ts'
import { t } from '../../../i18n/translate.ts'
import { ClockIcon, SlidersIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { mediaUsageLabel } from '../../../widgets/media/media-choices.ts'
import type { NodeViewData, NodeViewProps } from '../../model/node-views.ts'
import { audioModelsFor, audioProviderNotes, findModel } from '../../rules/model-choices.ts'
import { promptWithLink } from '../../rules/reference-lists.ts'
import { ComposerAlert, ComposerControls } from '../chrome/prompt-composer.tsx'
import {
  ModelChip,
  neededModel,
  modelPlaceholder,
  ToggleChip,
  ValueChip,
  withCurrent,
} from '../media/chips.tsx'
import { GenerateButton, GeneratedMediaNode, NodePromptField } from '../media/generated-media-node.tsx'
import { TextReferenceSlot } from '../media/reference-slots.tsx'
import '../media/texts.ts'
import {
  AUDIO_DURATION_CHOICES,
  audioModelKindLabel,
  audioWarning,
  withAudioModel,
  withAudioPurpose,
} from './audio-settings.ts'
import { AudioVoiceSettings } from './audio-voice-settings.tsx'
import './texts.ts'
import { QuickVoiceChips } from './voice-choice.tsx'

export function AudioNode({ data, selected }: NodeViewProps<'audio'>) {
  // Held here and not in `AudioPanel`, so the choice outlives the panel if that is unmounted while
  // the node view stays.
  const [settingsOpen, setSettingsOpen] = useState(false)
  return (
    <GeneratedMediaNode kind="audio" selected={selected} data={data} runtime={data.audioRuntime}>
      <AudioPanel data={data} settingsOpen={settingsOpen} onSettingsOpen={setSettingsOpen} />
    </GeneratedMediaNode>
  )
}

/**
 * The open state is controlled by the parent: the panel asks for a change through `onSettingsOpen`
 * and draws whatever comes back.
 */
interface AudioPanelProps {
  data: NodeViewData<'audio'>
  settingsOpen: boolean
  onSettingsOpen: (open: boolean) => void
}

function AudioPanel({ data, settingsOpen, onSettingsOpen }: AudioPanelProps) {
  const runtime = data.audioRuntime
  const { busy, providers, onChange } = runtime
  const models = audioModelsFor(runtime.models, data.audioKind)
  // Looked up in the list for the chosen purpose, not among all models. A stored model that isn't
  // in that list counts as none: generating is off and the voice, length and options controls
  // disappear, though the model chip still receives the stored value.
  const model = findModel(models, data.audioModel)
  // Warnings depend on the model's capabilities, so without a model there is none; `isReady` then
  // fails on the model itself.
  const warning = model && audioWarning(data, model, runtime)
  // One gate for both ways to start: it disables the button and withholds `onSubmit` from the
  // prompt field. The prompt is tested together with the linked text, so a node whose own prompt
  // is empty can still run on a linked one.
  const isReady =
    model && !busy && !runtime.generating && !warning && promptWithLink(data, runtime.linkedPrompt) !== ''
  const listsVoices = providers.some((each) => each.provider === model?.provider && each.listsVoices)
  // The props that the quick chips and the full voice settings share, so both edit the same data
  // under the same rules. It is undefined without a model, which hides both even while
  // `settingsOpen` is true; the settings come back once a model is found again.
  const voice = model && { value: data, model, listsVoices, disabled: busy, onChange }
  // Switches the label and placeholder between a script to be spoken and a description of the
  // sound. Without a model the description wording shows.
  const readsText = model?.capabilities.readsText
  return (
    <>
      {runtime.linkedPrompt !== undefined && (
        <div className="canvas-media-references">
          <TextReferenceSlot runtime={runtime} />
        </div>
      )}
      <NodePromptField
        kind="audio"
        label={t(readsText ? 'assetCanvas.audioScript' : 'assetCanvas.audioPrompt')}
        placeholder={t(
          readsText ? 'assetCanvas.audioScriptPlaceholder' : 'assetCanvas.audioPromptPlaceholder',
        )}
        value={data.prompt}
        maxLength={AUDIO_PROMPT_MAX_LENGTH}
        runtime={runtime}
        onChange={(prompt) => onChange({ prompt })}
        onSubmit={isReady ? runtime.onGenerate : undefined}
      />
      <ComposerAlert tone="warning">{warning}</ComposerAlert>
      <ComposerAlert settings={runtime.errorSettings}>{runtime.error}</ComposerAlert>
      <ComposerControls
        busy={busy}
        action={<GenerateButton kind="audio" assetId={data.assetId} runtime={runtime} disabled={!isReady} />}
      >
        <ValueChip
          label={t('assetCanvas.audioPurpose')}
          value={data.audioKind}
          values={[undefined, ...AUDIO_KINDS]}
          text={(kind) => (kind ? mediaUsageLabel(kind) : t('assetCanvas.audioAnyPurpose'))}
          onChange={(kind) => onChange(withAudioPurpose(kind, data, runtime))}
        />
        <ModelChip
          kind="audio"
          label={t('assetCanvas.audioModel')}
          models={models}
          value={data.audioModel}
          placeholder={modelPlaceholder(data.audioModel, models, 'assetCanvas.noCompatibleAudioModel')}
          notes={[...neededModel('audio', models), ...audioProviderNotes(providers)]}
          option={(each) => ({ description: t(audioModelKindLabel(each)) })}
          onChange={(chosen) => onChange(withAudioModel(chosen, model, data))}
        />
        {voice && (
          <>
            <QuickVoiceChips {...voice} onOwnVoice={() => onSettingsOpen(true)} />
            <LengthChips data={data} capabilities={voice.model.capabilities} />
            <IconButton
              size="sm"
              label={t('audioStudio.options')}
              active={settingsOpen}
              onClick={() => onSettingsOpen(!settingsOpen)}
            >
              <SlidersIcon size="sm" />
            </IconButton>
          </>
        )}
      </ComposerControls>
      {voice && settingsOpen && <AudioVoiceSettings {...voice} />}
    </>
  )
}

/**
 * Shows length, instrumental and loop, each depending on the model's capabilities alone. The
 * length chip needs a stated maximum; `undefined` heads its values and stands for automatic
 * length, and choosing it clears `durationSeconds`.
 */
function LengthChips({
  data,
  capabilities,
}: {
  data: NodeViewData<'audio'>
  capabilities: AudioCapabilities
}) {
  const { onChange } = data.audioRuntime
  const {
    minDurationSeconds: min = 0.1,
    maxDurationSeconds: max,
    supportsInstrumental,
    supportsLoop,
  } = capabilities
  // Both bounds are inclusive: a model that takes 3 to 22 seconds is offered 3, 5, 10 and 15. The
  // stored length is merged in afterwards by `withCurrent`, as it need not be one of the fixed
  // choices.
  const durations = AUDIO_DURATION_CHOICES.filter((seconds) => seconds >= min && seconds <= (max ?? Infinity))
  return (
    <>
      {max !== undefined && (
        <ValueChip
          label={t('audioStudio.targetDuration')}
          icon={<ClockIcon size="xs" />}
          value={data.durationSeconds}
          values={[undefined, ...withCurrent(durations, data.durationSeconds)]}
          text={(count) => (count ? t('assetCanvas.seconds', { count }) : t('assetCanvas.automatic'))}
          onChange={(durationSeconds) => onChange({ durationSeconds })}
        />
      )}
      {supportsInstrumental && (
        <ToggleChip
          label={t('assetCanvas.instrumental')}
          pressed={data.instrumental}
          onChange={(instrumental) => onChange({ instrumental })}
        />
      )}
      {supportsLoop && (
        <ToggleChip
          label={t('assetCanvas.loop')}
          pressed={data.loop}
          onChange={(loop) => onChange({ loop })}
        />
      )}
    </>
  )
}
