import type { ComponentType } from 'react'
import type { SettingsSection } from '../navigation/hash-routes.ts'
import { lazyPart } from '../ui/kit/lazy-part.tsx'
import { GeneralSection } from './general/general-section.tsx'
import type { SectionProps } from './section-props.ts'

/** General comes with the page, which opens on it. Every other section loads when it is first shown. */
export const SECTIONS: Partial<Record<SettingsSection, ComponentType<SectionProps>>> = {
  general: GeneralSection,
  appearance: lazyPart(async () => (await import('./appearance/appearance-section.tsx')).AppearanceSection),
}
