/*
 * Answers questions about media models without generating anything. One schema serves all kinds of
 * media, so some parameters make sense for just one of them; `execute` refuses those that don't
 * fit before it asks. The query then goes to `inspect3D` for 3D assets and animation, or to
 * `inspect` for images, audio and video, and the answer is returned both as JSON text and as the
 * result's details.
 */
import Type from 'typebox'
import { AUDIO_KINDS } from '#shared/media/audio/audio-kinds.ts'
import { MODEL3D_GENERATIONS } from '../runner/model3d-kinds.ts'
import { defineTool, textResult } from '../tool-definition.ts'
import { MEDIA_MODEL_QUERY, type AgentMediaModels } from './agent-media-models.ts'
import { mediaModelParameter } from './make-media.ts'
import { rigParameters } from './model3d-tools.ts'

const InspectInput = Type.Object({
  media: Type.Enum(['image', 'audio', 'video', '3d', 'animation'], {
    description: '3d is generate_3d_asset; animation is animate_3d_asset.',
  }),
  kind: Type.Optional(
    Type.Enum(AUDIO_KINDS, {
      description: 'Audio only. Selects the relevant default and filters alternatives.',
    }),
  ),
  operation: Type.Optional(Type.Enum(MODEL3D_GENERATIONS, { description: '3d only; defaults to image.' })),
  ...rigParameters,
  model: Type.Optional(
    mediaModelParameter(
      "Inspect a model by its exact provider and model ID. For animation, the moves listed are this model's.",
    ),
  ),
  search: Type.Optional(
    Type.String({
      minLength: 1,
      maxLength: 120,
      description:
        'Search connected model or provider names and IDs; for animation, move names and categories.',
    }),
  ),
  voices: Type.Optional(
    Type.String({
      maxLength: 120,
      description:
        'Audio only, for a model with listsVoices. Lists the voices that match this text, such as a language or a character, with the ids that voiceId takes; empty for any.',
    }),
  ),
  offset: Type.Optional(
    Type.Integer({ minimum: 0, description: 'For subsequent pages, pass the previous result’s nextOffset.' }),
  ),
  alternatives: Type.Optional(
    Type.Boolean({ description: 'Include up to 12 connected alternatives even without a search.' }),
  ),
})

export function inspectMediaModelsTool(models: AgentMediaModels) {
  return defineTool({
    name: MEDIA_MODEL_QUERY,
    label: 'Inspect Media Models',
    description:
      "Inspect the effective project generation model and supported parameters without generating anything. List connected alternatives only when needed to satisfy a request or select another model. For 3d it gives the face count range and texture support; for animation, the moves the model's library offers, by name.",
    parameters: InspectInput,
    async execute(_callId, { media, operation, rigModel, rigType, ...query }, signal) {
      // Stays undefined unless a rig parameter was given, so the check below can tell whether the
      // agent asked about a rig at all.
      const rig = rigModel || rigType ? { rigModel, rigType } : undefined
      if (query.kind && media !== 'audio') throw new Error('kind only applies to audio models')
      // Compared with undefined, unlike `kind`, because an empty text is a valid request here: it
      // lists voices without a filter. A truthiness test would let it pass for other media.
      if (query.voices !== undefined && media !== 'audio')
        throw new Error('voices only applies to audio models')
      if (operation && media !== '3d') throw new Error('operation only applies to 3d models')
      if (rig && media !== 'animation') throw new Error('rigModel and rigType only apply to animation')

      // `inspect3D` takes an operation in place of the medium: `3d` without one asks about
      // `image`, and `animation` becomes `animate`. The rig is passed in both cases but can be set
      // only for animation, as the checks above ensure.
      const answer =
        media === '3d' || media === 'animation'
          ? await models.inspect3D(
              media === '3d' ? (operation ?? 'image') : 'animate',
              { ...query, rig },
              signal,
            )
          : await models.inspect(media, query, signal)
      return textResult(JSON.stringify(answer), answer)
    },
  })
}
