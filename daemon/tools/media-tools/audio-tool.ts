/*
 * Defines the tool that generates speech, sound effects and music. Its `execute` turns the input
 * into a settings callback and hands that to `makeMedia`, which calls for the settings with the
 * data of the current node, if there is one. That way a redone node keeps whatever the call leaves
 * out. Once the audio is made, the options its model ignored are looked up and reported in the
 * result.
 */
import Type from 'typebox'
import { audioNodeParams, type AudioNodeParams } from '#shared/canvas/canvas-node-params.ts'
import type { CanvasNodeData } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { definedOnly } from '#shared/core/record.ts'
import { AUDIO_KINDS, type AudioKind } from '#shared/media/audio/audio-kinds.ts'
import {
  AUDIO_OUTPUT_FORMATS,
  AUDIO_PROMPT_MAX_LENGTH,
  AUDIO_SAMPLE_RATES,
  AUDIO_VOICE_ID_MAX_LENGTH,
  AUDIO_VOICE_ID_PATTERN,
  NO_VOICE,
} from '#shared/media/audio/audio.ts'
import { defineTool } from '../tool-definition.ts'
import type { NodeSettings } from './canvas-run.ts'
import {
  keepsProvider,
  madeResult,
  mediaModelParameter,
  placement,
  type GenerationContext,
} from './make-media.ts'

/**
 * Takes whole numbers only, so a speed change of 2.5 doesn't fit the schema.
 */
const signed = (minimum: number, maximum: number, description: string) =>
  Type.Optional(Type.Integer({ minimum, maximum, description }))
const text = (maxLength: number) => Type.Optional(Type.String({ maxLength }))

/**
 * These are spread first into `AudioInput`, so a field of the same name further down there, or in
 * `placement`, would replace the one here.
 */
const audioToolSettings = {
  pitch: signed(
    -12,
    12,
    'Signed pitch adjustment; 0 is neutral. Omit if the model does not support pitch control.',
  ),
  volume: signed(-50, 100, 'Signed percentage change in volume; 0 is neutral and 10 means 10% louder.'),
  speed: signed(
    -50,
    100,
    'Signed integer percentage change in speech rate; 0 is normal, 8 is 8% faster, and -4 is 4% slower. Use the active model’s supported range.',
  ),
  voiceId: Type.Optional(
    Type.String({
      maxLength: AUDIO_VOICE_ID_MAX_LENGTH,
      pattern: AUDIO_VOICE_ID_PATTERN,
      description: 'inspect_media_models finds one with its parameter voices.',
    }),
  ),
  voiceKind: Type.Optional(Type.Enum(['preset', 'cloned'])),
  voiceModel: Type.Optional(Type.Enum(['standard', 'expressive'])),
  language: text(40),
  autoLanguage: Type.Optional(Type.Boolean()),
  dialect: text(40),
  style: text(2000),
  ssml: text(10_000),
  pronunciation: Type.Optional(
    Type.Array(
      Type.Object({
        word: Type.String({ minLength: 1, maxLength: 9 }),
        replacement: Type.String({ minLength: 1, maxLength: 200 }),
      }),
      { maxItems: 5000 },
    ),
  ),
  silenceMs: Type.Optional(Type.Integer({ minimum: 0, maximum: 30_000 })),
  sectionId: text(120),
  output: Type.Optional(
    Type.Object({
      format: Type.Optional(
        Type.Enum(AUDIO_OUTPUT_FORMATS, {
          description: 'Use a format supported by the selected model. Omit to use its default.',
        }),
      ),
      sampleRate: Type.Optional(Type.Enum(AUDIO_SAMPLE_RATES)),
      bitRate: Type.Optional(Type.Integer()),
    }),
  ),
}

const AudioInput = Type.Object({
  ...audioToolSettings,
  prompt: Type.String({
    minLength: 1,
    maxLength: AUDIO_PROMPT_MAX_LENGTH,
    description: 'The words to speak, or a description of the audio',
  }),
  kind: Type.Optional(
    Type.Enum(AUDIO_KINDS, { description: 'What to make; picks a model when model is omitted' }),
  ),
  model: Type.Optional(mediaModelParameter()),
  durationSeconds: Type.Optional(Type.Number({ minimum: 0.1, maximum: 600 })),
  loop: Type.Optional(Type.Boolean({ description: 'A seamless loop, for models that make one' })),
  instrumental: Type.Optional(
    Type.Boolean({ description: 'Music without vocals, for models that offer the choice' }),
  ),
  ...placement,
})

export function generateAudioTool({ models, makeMedia, onBoard, sourcesFirst }: GenerationContext) {
  return defineTool({
    name: 'generate_audio',
    label: 'Generate Audio',
    description: [
      `Generate speech, a sound effect, music, or audio that mixes them, and save it with its metadata companion into the current project.${onBoard}${sourcesFirst}`,
      'With kind set, Brivalto uses the default model set for that kind, or else picks a connected model that makes it, preferring for speech one that reads the prompt word for word.',
      'For speech, the prompt is the exact line to speak, and voiceId is given when the model needs a voice; for everything else, the prompt describes the sound, mood, timing and instrumentation.',
      "Call inspect_media_models to check supported options and alternatives; leave out output.format to use the model's default.",
      "Options the selected model doesn't take, such as loop or pitch, are left out and listed in the result as ignored. Duration is a target, not an exact cut.",
    ].join(' '),
    parameters: AudioInput,
    async execute(_callId, input, signal) {
      const { prompt, kind } = input
      // Dialects and bit rates are a vendor's lists. The board and the generator refuse a value outside them.
      const params = audioNodeParams(input as AudioNodeParams)
      const settings: NodeSettings<'audio'> = async (_reference, current) => {
        // A model named in the call wins without a check of the kind. Only a model inherited from
        // the node is tested against it.
        const model = input.model ?? (await keptModel(models, current, kind))
        // Later entries win over the node's own. `promptSource` is cleared because the prompt now
        // comes from this call. `kind` is spread only when defined, since a plain `undefined`
        // would wipe the node's kind. `NO_VOICE` sits between the old and new params, so on a
        // change of provider the old voice goes but one given in this call stays. Example: a node
        // with speed 8 and a call with pitch 2 give both.
        return definedOnly({
          ...current,
          promptSource: undefined,
          ...definedOnly({ kind }),
          model,
          prompt,
          params: definedOnly({
            ...current?.params,
            ...(!keepsProvider(current, model) && NO_VOICE),
            ...params,
          }),
        })
      }

      const made = await makeMedia('audio', input, settings, signal)
      // Asks about the model that actually ran, which may not be one the call named. The audio
      // exists by now, so a failed lookup gives an empty list instead of failing the whole call.
      const ignored = await models.ignoredAudioOptions({ ...params, model: made.run.model }).catch(() => [])
      // The companion's name is the full path with a suffix, extension included: 'door.mp3' gives
      // 'door.mp3.audio.json'.
      const companion = made.output.audio ? `\nCompanion files: ${made.path}.audio.json` : ''
      return madeResult(made, 'audio', `Generated audio saved to ${made.path}${companion}`, ignored)
    },
  })
}

/** Asked for another kind of audio than its model makes, a redone node gets that kind's default model. */
async function keptModel(
  models: GenerationContext['models'],
  { model }: Partial<CanvasNodeData<'audio'>> = {},
  kind: AudioKind | undefined,
) {
  // `undefined` leaves the choice of a model to generation. A node whose model makes only speech
  // loses it when music is asked for, but keeps it when no kind is given. A model that isn't
  // connected is kept too, because `makesAudio` answers true for it. The default of `{}` covers a
  // new node, which has no model to keep.
  return !model || !kind || (await models.makesAudio(model, kind)) ? model : undefined
}
