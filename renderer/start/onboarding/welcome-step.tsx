import { useState, type ReactNode } from 'react'
import type { Appearance } from '#shared/desktop/bridge.ts'
import { currentLanguage, setLanguageLive, type Language } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { BrandLogoIcon } from '../../shell/sidebar/brand-logo.tsx'
import { APPEARANCES, saveAppearance } from '../../ui/appearance/appearance.ts'
import { PALETTES, readPalette, savePalette } from '../../ui/appearance/color-theme.ts'
import { ThemePreview, ThemePreviewPair } from '../../ui/appearance/theme-preview.tsx'
import { GlobeIcon, PaletteIcon } from '../../ui/icons/icon-set.tsx'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { OnboardingHeading } from './onboarding-heading.tsx'
import { OnboardingPup } from './pup/onboarding-pup.tsx'
import '../../settings/appearance/texts.ts'
import './texts.ts'

const LANGUAGES: { value: Language; label: string }[] = [
  { value: 'zh-CN', label: '简体中文' },
  { value: 'en', label: 'English' },
]

interface WelcomeStepProps {
  appearance: Appearance
  onAppearanceChange: (appearance: Appearance) => void
  /** Re-renders the whole flow in the new language. */
  onLanguageChange: () => void
}

/** Language and appearance. Each choice applies at once. */
export function WelcomeStep({ appearance, onAppearanceChange, onLanguageChange }: WelcomeStepProps) {
  const [palette, setPalette] = useState(readPalette)
  return (
    <>
      <header className="onboarding-welcome">
        <BrandLogoIcon size={52} />
        <OnboardingHeading>{t('onboarding.welcome')}</OnboardingHeading>
      </header>
      <div className="onboarding-look">
        <OnboardingPup />
        <Choice icon={<GlobeIcon />} name={t('settings.appearance.language')}>
          <SegmentedControl
            size="sm"
            label={t('settings.appearance.languageLabel')}
            value={currentLanguage}
            options={LANGUAGES}
            onChange={(language) => {
              setLanguageLive(language)
              onLanguageChange()
            }}
          />
        </Choice>
        <fieldset className="onboarding-themes">
          <legend>{t('settings.appearance.theme')}</legend>
          {APPEARANCES.map((each) => (
            <label key={each}>
              <input
                type="radio"
                name="onboarding-theme"
                checked={each === appearance}
                onChange={() => {
                  saveAppearance(each)
                  onAppearanceChange(each)
                }}
              />
              {each === 'system' ? (
                <ThemePreviewPair palette={palette} />
              ) : (
                <ThemePreview appearance={each} palette={palette} />
              )}
              <span>{t(`settings.appearance.${each}`)}</span>
            </label>
          ))}
        </fieldset>
        <Choice icon={<PaletteIcon />} name={t('settings.appearance.palette')}>
          <SegmentedControl
            size="sm"
            label={t('settings.appearance.palette')}
            value={palette}
            options={PALETTES.map((value) => ({ value, label: t(`settings.appearance.palettes.${value}`) }))}
            onChange={(next) => {
              savePalette(next)
              setPalette(next)
            }}
          />
        </Choice>
      </div>
    </>
  )
}

function Choice({ icon, name, children }: { icon: ReactNode; name: string; children: ReactNode }) {
  return (
    <div className="onboarding-choice">
      {icon}
      <span>{name}</span>
      {children}
    </div>
  )
}
