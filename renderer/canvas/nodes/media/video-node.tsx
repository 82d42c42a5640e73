/*
 * Shows a video node with its prompt, references and model settings. The node component finds the
 * model, and the panel derives the reference mode, aliases, slot labels and any problem from it
 * and the node's data on every render. Edits leave through the runtime's onChange as partial data.
 * The settings depend on each other: the model limits the modes, and the mode and number of
 * references limit the ratios, so a change to one may have to adjust the rest.
 */
import { useEffect, useEffectEvent } from 'react'
import type { VideoCatalogModel } from '#shared/media/video-models.ts'
import {
  resolveVideoMentions,
  sameVideoReference,
  videoReferenceAliases,
  videoReferenceAspectRatios,
  videoReferenceLimit,
  videoReferenceMode,
} from '#shared/media/video-references.ts'
import { modelRef } from '#shared/models/model-ref.ts'
import { errorText } from '../../../client/api-error.ts'
import { t } from '../../../i18n/translate.ts'
import type { EditorData } from '../../model/editor-node.ts'
import type { NodeViewData, NodeViewProps } from '../../model/node-views.ts'
import { offered, providerNotes, videoModelOf } from '../../rules/model-choices.ts'
import { promptWithLink } from '../../rules/reference-lists.ts'
import '../../rules/texts.ts'
import { ComposerAlert, ComposerControls } from '../chrome/prompt-composer.tsx'
import { ModelChip, neededModel, modelPlaceholder, ValueChip } from './chips.tsx'
import { GenerateButton, GeneratedMediaNode } from './generated-media-node.tsx'
import { ReferenceSlots } from './reference-slots.tsx'
import './texts.ts'
import { VideoPromptInput } from './video-prompt-input.tsx'

type Data = EditorData<'video'>

export function VideoNodeSettings({ data, selected }: NodeViewProps<'video'>) {
  const model = videoModelOf({ type: 'video', data }, data.videoRuntime.models)
  useAllowedAspectRatio(model, data)
  return (
    <GeneratedMediaNode
      kind="video"
      selected={selected}
      data={data}
      runtime={data.videoRuntime}
      aspectRatio={data.videoAspectRatio}
    >
      <VideoPanel model={model} data={data} />
    </GeneratedMediaNode>
  )
}

/**
 * Mends the ratio after the references or their mode changed, and at first for a node that was added with a reference. A
 * stored node is read with a ratio that fits, so merely showing it writes nothing.
 */
function useAllowedAspectRatio(model: VideoCatalogModel | undefined, data: NodeViewData<'video'>) {
  // Only the count and the mode are watched, as in "2 frame". A change of model needs no entry,
  // because withVideoModel picks a fitting ratio in the same patch.
  const cause = `${data.references.length} ${data.referenceMode}`
  // An effect event reads the latest model and data without making them dependencies, so other
  // edits to the node don't run the repair.
  const repair = useEffectEvent(() => {
    const videoAspectRatio = offered(allowedRatios(model, data), data.videoAspectRatio)
    // Writes only on a difference. The patch touches neither the count nor the mode, so it can't
    // set off the effect again.
    if (videoAspectRatio !== data.videoAspectRatio) data.videoRuntime.onChange({ videoAspectRatio })
  })
  useEffect(() => repair(), [cause])
}

function VideoPanel({ model, data }: { model: VideoCatalogModel | undefined; data: NodeViewData<'video'> }) {
  const runtime = data.videoRuntime
  const { models, busy, onChange } = runtime
  const mode = videoReferenceMode(model, data.referenceMode)
  // Maps each alias to its reference. The map is saved along with every prompt edit, so the
  // aliases written in the text keep their meaning when the references change later.
  const aliases = videoReferenceAliases(data.references, data.referenceMentions)
  // Looks the map up in reverse, from reference to alias, and relies on every reference having an
  // entry. The runtime's list is matched by index; where it has no name yet, the reference is
  // numbered from 1.
  const mentions = data.references.map((reference, index) => ({
    alias: Object.keys(aliases).find((alias) => sameVideoReference(aliases[alias]!, reference))!,
    name: runtime.references[index]?.name ?? t('assetCanvas.imageNumber', { number: index + 1 }),
    assetId: runtime.references[index]?.assetId,
  }))
  // In frame mode the position carries the meaning, so the slots are named first and last frame.
  // In other modes they show what to type in the prompt, such as "@" followed by the alias.
  const slotLabels =
    mode === 'frame'
      ? [t('assetCanvas.firstFrame'), t('assetCanvas.lastFrame')]
      : mentions.map(({ alias }) => `@${alias}`)
  // Readiness and mentions are judged on the prompt joined with the linked text, so a node with an
  // empty field of its own can still be ready. The input below edits only the node's own part.
  const prompt = promptWithLink(data, runtime.linkedPrompt)
  const problem = videoProblem(model, data, prompt)
  // One condition governs both ways to start, the submit in the prompt field and the button, so
  // they can't disagree.
  const isReady = !busy && !runtime.generating && model !== undefined && prompt !== '' && !problem
  return (
    <>
      <ReferenceSlots runtime={{ ...runtime, slotLabels }} />
      <VideoPromptInput
        value={data.prompt}
        disabled={busy}
        options={mentions}
        onChange={(text) => onChange({ prompt: text, referenceMentions: aliases })}
        onSubmit={isReady ? runtime.onGenerate : undefined}
      />
      <ComposerAlert tone="warning">{problem}</ComposerAlert>
      <ComposerAlert settings={runtime.errorSettings}>{runtime.error}</ComposerAlert>
      <ComposerControls
        busy={busy}
        action={<GenerateButton kind="video" assetId={data.assetId} runtime={runtime} disabled={!isReady} />}
      >
        <ModelChip
          kind="video"
          label={t('assetCanvas.videoModel')}
          models={models}
          value={data.videoModel}
          placeholder={modelPlaceholder(undefined, models, 'assetCanvas.noVideoModel')}
          notes={[...neededModel('video', models), ...providerNotes(runtime.providers)]}
          onChange={(chosen) => onChange(withVideoModel(chosen, data))}
        />
        {!!model?.referenceModes?.length && (
          <ValueChip
            label={t('assetCanvas.referenceMode')}
            value={mode}
            values={model.referenceModes}
            text={(each) => t(each === 'reference' ? 'assetCanvas.imageReferences' : 'assetCanvas.firstLast')}
            onChange={(referenceMode) => onChange({ referenceMode })}
          />
        )}
        <ValueChip
          label={t('assetCanvas.videoAspect')}
          value={data.videoAspectRatio}
          values={allowedRatios(model, data)}
          text={(ratio) => (ratio === 'adaptive' ? t('assetCanvas.adaptive') : ratio)}
          onChange={(videoAspectRatio) => onChange({ videoAspectRatio })}
        />
        <ValueChip
          label={t('assetCanvas.videoResolution')}
          value={data.videoResolution}
          values={model?.resolutions ?? []}
          onChange={(videoResolution) => onChange({ videoResolution })}
        />
        <ValueChip
          label={t('assetCanvas.videoDuration')}
          value={data.duration}
          values={model?.durations ?? []}
          text={(count) => t('assetCanvas.seconds', { count })}
          onChange={(duration) => onChange({ duration })}
        />
      </ComposerControls>
    </>
  )
}

/**
 * Depends on how many references there are and not on which ones, so swapping one for another
 * leaves the ratios as they were.
 */
function allowedRatios(model: VideoCatalogModel | undefined, { references, referenceMode }: Data) {
  return videoReferenceAspectRatios(model, references.length, referenceMode)
}

/** What keeps the node from being generated, besides a missing model or prompt. */
function videoProblem(model: VideoCatalogModel | undefined, data: Data, prompt: string) {
  // The limit is checked before the mentions, so with a limit of 2 and three references the person
  // reads about the limit first. Without a model that check is skipped.
  const limit = videoReferenceLimit(model, data.referenceMode)
  if (model && data.references.length > limit) return t('assetCanvas.modeLimit', { limit })
  try {
    // Called only because it throws on a mention it can't resolve; the result is dropped and the
    // error's text becomes the warning.
    resolveVideoMentions(prompt, data.references, data.referenceMentions)
    return undefined
  } catch (failure) {
    return errorText(failure)
  }
}

/**
 * Fits the settings to the new model but leaves the prompt and references alone. If the model
 * takes fewer references, none is dropped; videoProblem reports it and blocks generation until the
 * person removes some.
 */
function withVideoModel(model: VideoCatalogModel, data: Data): Partial<Data> {
  // The current mode stays if the new model lists it, otherwise the model's own mode applies. It
  // has to be settled first, because the ratios below are looked up with the new mode and not with
  // the one still in the data.
  const referenceMode =
    model.referenceModes?.find((mode) => mode === data.referenceMode) ?? model.imageReferenceMode
  return {
    videoModel: modelRef(model),
    referenceMode,
    videoResolution: offered(model.resolutions, data.videoResolution),
    videoAspectRatio: offered(allowedRatios(model, { ...data, referenceMode }), data.videoAspectRatio),
    duration: offered(model.durations, data.duration),
  }
}
