import { VOLCENGINE_TTS_VOICES } from '#shared/media/audio/doubao-voices.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import type { ChipOption } from './chip-select.tsx'

/** Doubao's preset voices for a `ChipSelect`, grouped under the names of their languages. */
export function presetVoiceOptions(): ChipOption[] {
  const languageNames = new Intl.DisplayNames(currentLanguage, { type: 'language' })
  return [...Map.groupBy(VOLCENGINE_TTS_VOICES, ({ language }) => language)].flatMap(([language, voices]) => {
    const group = languageNames.of(language) ?? language
    return voices.map(({ id, name }) => ({ value: id, label: name, group }))
  })
}
