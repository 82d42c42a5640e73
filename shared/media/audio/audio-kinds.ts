/** What an audio model makes; most make only one of them. */
export const AUDIO_KINDS = ['speech', 'sound-effect', 'music'] as const
export type AudioKind = (typeof AUDIO_KINDS)[number]

export function isAudioUsage(usage: string): usage is AudioKind {
  return AUDIO_KINDS.some((kind) => kind === usage)
}
