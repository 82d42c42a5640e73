import { useState } from 'react'
import { ThemePreview, ThemePreviewPair } from '../../ui/appearance/theme-preview.tsx'
import { GameIcon } from '../../ui/game-icons/game-icon.tsx'
import { GAME_ICONS } from '../../ui/game-icons/glyphs.ts'
import { Button } from '../../ui/kit/button.tsx'
import { DiscoverDialog } from '../../ui/overlays/discover-dialog.tsx'
import { ProviderMark } from '../../widgets/providers/provider-mark.tsx'
import { PROVIDER_MARKS } from '../../widgets/providers/provider-marks.ts'
import { Section } from './section.tsx'

const TONES = ['neutral', 'blue', 'orange', 'pink', 'green', 'purple', 'teal', 'gold'] as const

export function MarkSamples() {
  const [item, setItem] = useState<number>()
  const names = Object.keys(GAME_ICONS) as (keyof typeof GAME_ICONS)[]
  return (
    <>
      <Section title="Providers">
        <div className="kit-row">
          {[...PROVIDER_MARKS.keys()].map((provider) => (
            <ProviderMark key={provider} provider={provider} size={20} />
          ))}
          <ProviderMark name="other" size={20} />
        </div>
      </Section>
      <Section title="Game icons">
        <div className="kit-row">
          {names.map((name, at) => (
            <GameIcon key={name} name={name} tone={TONES[at % TONES.length]!} />
          ))}
          <GameIcon name="ghost" tone="teal" size={20} />
        </div>
        <div className="kit-row">
          <Button onClick={() => setItem(0)}>Discover</Button>
        </div>
        {item !== undefined && (
          <DiscoverDialog
            label="Game icon"
            position={item}
            total={names.length}
            onStep={(step) => setItem(item + step)}
            onClose={() => setItem(undefined)}
          >
            <GameIcon name={names[item]!} tone="blue" size={200} />
          </DiscoverDialog>
        )}
      </Section>
      <Section title="Themes">
        <div className="kit-pair">
          <ThemePreviewPair palette="neutral" />
          <ThemePreview appearance="dark" palette="warm" />
          <ThemePreview appearance="light" palette="contrast" />
          <ThemePreview
            appearance="dark"
            palette="neutral"
            theme={{
              id: 'a/b:c',
              plugin: 'a/b',
              title: 'Sea',
              dark: { '--gray-1': '#0b1c26', '--gray-2': '#12303f' },
            }}
          />
        </div>
      </Section>
    </>
  )
}
