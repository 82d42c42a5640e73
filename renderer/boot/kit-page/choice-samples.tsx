/*
 * Shows the media choice controls with sample data, in three sections: chips, default media models
 * and the free allowance. The chips and the project's defaults are controlled by local state, so a
 * choice made here shows at once and is gone after a remount. The constants feed several samples
 * each or hold cases that are awkward to reach by hand, such as an empty list.
 */
import { useState } from 'react'
import type { CloudQuota } from '#shared/media/model3d/cloud-models.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { GlobalMediaDefaults } from '../../settings/providers/catalogue/global-media-defaults.tsx'
import { SettingsIcon } from '../../ui/icons/icon-set.tsx'
import { ChipSelect } from '../../widgets/media/choices/chip-select.tsx'
import { presetVoiceOptions } from '../../widgets/media/choices/voice-options.ts'
import { VoiceSampleButton } from '../../widgets/media/choices/voice-sample-button.tsx'
import { CloudQuotaDetails, CloudQuotaSummary } from '../../widgets/media/cloud-quota-view.tsx'
import { ProjectMediaDefaults } from '../../widgets/media/defaults/project-media-defaults.tsx'
import { ProviderMark } from '../../widgets/providers/provider-mark.tsx'
import { Section } from './section.tsx'

/**
 * Four names in three groups make 12 options. Each name occurs once per group, so the value
 * includes the group to stay unique, as in "google Gull".
 */
const VOICES = ['Lantern', 'Harbour', 'Gull', 'Foghorn'].flatMap((name) =>
  ['openai', 'elevenlabs', 'google'].map((group) => ({
    value: `${group} ${name}`,
    label: name,
    group,
    mark: <ProviderMark provider={group} size={12} />,
  })),
)
/**
 * With 2.5 credits remaining, the estimate of 3 below is more than is left. The second summary has
 * no cloud data at all.
 */
const QUOTA: CloudQuota = {
  provider: 'cloud',
  availability: 'ready',
  unit: 'credits',
  personal: { remaining: 2.5, limit: 10, reserved: 0.5, resetsAt: '2026-05-05T00:00:00Z' },
}

export function ChoiceSamples() {
  // Has to equal a value built in `VOICES`, or no option matches at the start.
  const [voice, setVoice] = useState('google Gull')
  const [preset, setPreset] = useState('zh_female_vv_uranus_bigtts')
  // "New board" sets this to an empty string, which matches neither board.
  const [board, setBoard] = useState('map')
  // Only the id and the name are filled in; the cast keeps the compiler from asking for the rest.
  const [project, setProject] = useState({ id: 'sample', name: 'Tidekeeper' } as ProjectRecord)
  return (
    <>
      <Section title="Chips">
        <div className="kit-row">
          <ChipSelect
            label="Voice"
            value={voice}
            options={VOICES}
            notes={[{ group: 'Doubao', message: 'Connect Doubao to use its voices.' }]}
            onChange={setVoice}
          />
          <VoiceSampleButton url="data:audio/ogg,none" />
          <ChipSelect
            label="Doubao voice"
            value={preset}
            options={presetVoiceOptions()}
            onChange={setPreset}
          />
          <ChipSelect
            label="Board"
            value={board}
            options={[
              { value: 'map', label: 'Map of the harbour', description: 'Edited today' },
              { value: 'story', label: 'Story' },
            ]}
            action={{ label: 'New board', onSelect: () => setBoard('') }}
            optionAction={{
              // Built from the option's own label: "Story" gives "Options of Story".
              label: ({ label }) => `Options of ${label}`,
              onSelect() {},
              icon: <SettingsIcon size="sm" />,
            }}
            onChange={setBoard}
          />
          <ChipSelect label="Nothing" value="" options={[]} onChange={setBoard} />
        </div>
      </Section>
      <Section title="Default media models">
        <div className="kit-row">
          <ProjectMediaDefaults project={project} onSaved={setProject} />
        </div>
        <GlobalMediaDefaults />
      </Section>
      <Section title="Free allowance">
        <CloudQuotaDetails quota={QUOTA} />
        <CloudQuotaSummary
          cloud={{ availability: 'ready', quota: QUOTA }}
          estimatedCredits={3}
          onSignIn={() => {}}
        />
        <CloudQuotaSummary cloud={undefined} estimatedCredits={0.5} onSignIn={() => {}} />
      </Section>
    </>
  )
}
