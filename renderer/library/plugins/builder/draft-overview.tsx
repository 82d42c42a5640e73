/*
 * Lays out a draft's page from two sources that must be kept apart: the draft's own plugin, which
 * describes what would be installed, and the installed plugin, which is what can be tried,
 * configured and switched on for projects. Header, additions and asks come from the draft; the try
 * button, settings form and project switch need the installed one. Actions go through the shared
 * builder, whose blocked flag disables the controls that would change something. Small private
 * components draw the parts with their own layout or state.
 */
import { useRef, useState } from 'react'
import type { DraftPluginSummary, PluginDraftView } from '#shared/plugins/builder/draft.ts'
import { draftPlugin } from '#shared/plugins/builder/plugin-setup.ts'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { t } from '../../../i18n/translate.ts'
import type { OnTryPlugin } from '../../../navigation/initial-prompts.ts'
import { PlayIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, PlainButton } from '../../../ui/kit/button.tsx'
import { Switch } from '../../../ui/kit/choices.tsx'
import { Fieldset } from '../../../ui/kit/fieldset.tsx'
import { Badge } from '../../../ui/kit/marks.tsx'
import { FullAccessWarning, PluginCapabilityList } from '../../../widgets/plugins/capabilities.tsx'
import { PluginIcon } from '../../../widgets/plugins/plugin-icon.tsx'
import { PluginAddsList, pluginAddsRows } from '../catalog/adds.tsx'
import { PluginPageHeader, PluginSection } from '../catalog/page-parts.tsx'
import { isPluginEnabled } from '../installed/installed-plugins.ts'
import { PluginConfigurationForm } from '../installed/settings/configuration-form.tsx'
import { pluginTryChoice, PluginTryPopover } from '../installed/try-popover.tsx'
import { DraftChecks } from './draft-checks.tsx'
import { DraftCodeRuns } from './draft-runs.tsx'
import { DraftUpdateSummary } from './draft-update.tsx'
import '../catalog/texts.ts'
import '../installed/texts.ts'
import './texts.ts'
import type { Builder } from './use-builder.ts'

interface DraftOverviewProps {
  builder: Builder
  draft: PluginDraftView
  onEditIcon: () => void
  onTryPlugin: OnTryPlugin
}

/** What the draft is, what it would change, and whether it works. */
export function DraftOverview({ builder, draft, onEditIcon, onTryPlugin }: DraftOverviewProps) {
  const { plugin, update } = draft
  // The settings form edits the installed plugin and is keyed by its revision, so a newly
  // installed revision mounts a fresh form instead of keeping field state from the old one. When
  // there is no such form but the draft declares settings, a note says they come after
  // installation.
  const { installed } = builder
  // Without a readable plugin there is nothing to describe, so the checks with their errors are
  // the whole page.
  if (!plugin) return <DraftChecks builder={builder} draft={draft} />

  // Asks are marked as new only against an installed plugin; on a first install none are. Native
  // is taken out so that its check also narrows the type, and DraftCodeRuns receives a plugin on
  // which it is certainly set.
  const { asks, native } = plugin
  // Trying also requires isCurrent, because the popover works with the installed plugin: with a
  // newer draft, the user would be trying something other than what this page describes.
  const isInstalledAndOn = installed !== undefined && isPluginEnabled(installed)
  return (
    <>
      <PluginPageHeader
        title={plugin.displayName}
        description={plugin.description}
        badges={<Badge tone="outline">v{plugin.version}</Badge>}
        tile={
          <PlainButton
            className="draft-icon"
            title={t('pluginIconPicker.change')}
            aria-label={t('pluginIconPicker.change')}
            disabled={builder.blocked}
            onClick={onEditIcon}
          >
            <PluginIcon
              plugin={{ id: draftPlugin(builder.sessionId), icon: plugin.icon }}
              setupId={builder.sessionId}
              name={plugin.displayName}
              size={40}
            />
          </PlainButton>
        }
      >
        {isInstalledAndOn && builder.isCurrent && (
          <DraftTryButton plugin={installed} disabled={builder.blocked} onTry={onTryPlugin} />
        )}
      </PluginPageHeader>
      <p className="plugin-note">
        {t(plugin.appWide ? 'pluginBuilder.scopeAppWide' : 'pluginBuilder.scopePerProject')}
      </p>
      <DraftAdds plugin={plugin} onOpenFile={builder.openFile} />
      {asks.length > 0 && (
        <PluginSection title={t('pluginStore.asksFor')}>
          <PluginCapabilityList capabilities={asks} newAsks={installed && update?.asks.added} />
          <FullAccessWarning asks={asks} />
        </PluginSection>
      )}
      {installed && update && <DraftUpdateSummary update={update} onOpenFile={builder.openFile} />}
      {installed && installed.settings.length > 0 ? (
        <Fieldset className="draft-settings" disabled={builder.blocked}>
          <PluginConfigurationForm
            key={installed.revision}
            pluginId={installed.id}
            fields={installed.settings}
          />
        </Fieldset>
      ) : (
        plugin.settings && (
          <PluginSection title={t('common.settings')}>
            <p className="plugin-note">{t('pluginBuilder.settingsAfterInstall')}</p>
          </PluginSection>
        )
      )}
      {isInstalledAndOn && !installed.appOnly && <EveryProject builder={builder} plugin={installed} />}
      <DraftChecks builder={builder} draft={draft} />
      {native && <DraftCodeRuns builder={builder} draft={draft} plugin={{ ...plugin, native }} />}
    </>
  )
}

function DraftAdds({
  plugin: { skills, adds },
  onOpenFile,
}: {
  plugin: DraftPluginSummary
  /**
   * Receives a skill's id as the path, so those ids have to be paths that the builder's openFile
   * accepts.
   */
  onOpenFile: (path: string) => void
}) {
  // The skill count is set to zero because skills are listed by name above these rows, as links to
  // their files. Passing the real count would have them counted a second time.
  const rows = pluginAddsRows({ ...adds, skills: 0 })
  // Returning null drops the heading too, so a plugin that adds nothing leaves no empty section.
  if (skills.length + rows.length === 0) return null
  return (
    <PluginSection title={t('pluginStore.adds')}>
      {skills.length > 0 && (
        <ul className="plugin-adds">
          <li>
            <span>{t('plugins.skills')}</span>
            <div>
              {skills.map(({ id, name, description }) => (
                <button
                  key={id}
                  type="button"
                  className="draft-link"
                  title={description}
                  onClick={() => onOpenFile(id)}
                >
                  {name}
                </button>
              ))}
            </div>
          </li>
        </ul>
      )}
      {rows.length > 0 && <PluginAddsList rows={rows} />}
    </PluginSection>
  )
}

/**
 * The switch keeps no state of its own. It shows the installed plugin's everyProject, so it moves
 * once the builder delivers an updated plugin, and a change that fails leaves it where it was.
 */
function EveryProject({ builder, plugin }: { builder: Builder; plugin: InstalledPluginView }) {
  const { id, displayName, everyProject } = plugin
  return (
    <PluginSection title={t('plugins.management')}>
      <div className="draft-switch">
        <span>{t(everyProject ? 'plugins.scopeEveryProject' : 'plugins.scopeSomeProjects')}</span>
        <Switch
          size="sm"
          label={t('plugins.everyProjectSwitch', { name: displayName })}
          checked={everyProject}
          disabled={builder.blocked}
          onChange={(on) => builder.setEveryProject(id, on)}
        />
      </div>
    </PluginSection>
  )
}

interface DraftTryButtonProps {
  plugin: InstalledPluginView
  disabled: boolean
  onTry: OnTryPlugin
}

function DraftTryButton({ plugin, disabled, onTry }: DraftTryButtonProps) {
  // The popover is given this ref to the button as its anchor, so the ref has to stay on the same
  // element that toggles it.
  const anchor = useRef<HTMLButtonElement>(null)
  // The popover is mounted only while this is true, so it starts afresh at each opening.
  const [isOpen, setOpen] = useState(false)
  // The first example becomes the suggested prompt. With an empty list examples[0] is undefined,
  // and a general prompt with the plugin's name is used.
  const { displayName, examples } = plugin
  return (
    <>
      <Button
        ref={anchor}
        icon={<PlayIcon size="sm" />}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        disabled={disabled}
        onClick={() => setOpen(!isOpen)}
      >
        {t('pluginBuilder.tryInProject')}
      </Button>
      {isOpen && (
        <PluginTryPopover
          {...pluginTryChoice(plugin)}
          prompt={examples[0] ?? t('pluginBuilder.tryPrompt', { name: displayName })}
          anchor={anchor}
          onTry={onTry}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}
