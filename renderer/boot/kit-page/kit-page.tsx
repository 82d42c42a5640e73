import { useState } from 'react'
import { currentLanguage, setLanguageLive } from '../../i18n/language.ts'
import {
  APPEARANCES,
  readAppearance,
  readChatFont,
  saveAppearance,
  saveChatFont,
} from '../../ui/appearance/appearance.ts'
import { PALETTES, readPalette, savePalette } from '../../ui/appearance/color-theme.ts'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { ChoiceSamples } from './choice-samples.tsx'
import { ContentSamples } from './content-samples.tsx'
import { ControlSamples } from './control-samples.tsx'
import { DockSample } from './dock-sample.tsx'
import './kit-page.css'
import { MarkSamples } from './mark-samples.tsx'
import { GrowingMessage, MarkdownSample } from './markdown-samples.tsx'
import { MediaSamples } from './media-samples.tsx'
import { ModelSamples } from './model-samples.tsx'
import { OverlaySamples } from './overlay-samples.tsx'

/** Every component of the kit in all its states. For us, so its own texts are not translated. */
export function KitPage() {
  const [, redraw] = useState(0)
  const choose =
    <Value extends string>(save: (value: Value) => void) =>
    (value: Value) => {
      save(value)
      redraw((count) => count + 1)
    }
  return (
    <main className="kit-page" key={currentLanguage}>
      <header>
        <h1>The kit</h1>
        <SegmentedControl
          size="sm"
          label="Appearance"
          value={readAppearance()}
          options={APPEARANCES.map(asOption)}
          onChange={choose(saveAppearance)}
        />
        <SegmentedControl
          size="sm"
          label="Palette"
          value={readPalette()}
          options={PALETTES.map(asOption)}
          onChange={choose(savePalette)}
        />
        <SegmentedControl
          size="sm"
          label="Chat font"
          value={readChatFont()}
          options={(['sans', 'serif'] as const).map(asOption)}
          onChange={choose(saveChatFont)}
        />
        <SegmentedControl
          size="sm"
          label="Language"
          value={currentLanguage}
          options={[
            { value: 'en', label: 'English' },
            { value: 'zh-CN', label: '简体中文' },
          ]}
          onChange={choose(setLanguageLive)}
        />
      </header>
      <div className="kit-page-sections">
        <ControlSamples />
        <ContentSamples />
        <OverlaySamples />
        <ModelSamples />
        <ChoiceSamples />
        <MediaSamples />
        <MarkSamples />
        <MarkdownSample />
      </div>
      <DockSample />
      <GrowingMessage />
    </main>
  )
}

function asOption<Value extends string>(value: Value) {
  return { value, label: value }
}
