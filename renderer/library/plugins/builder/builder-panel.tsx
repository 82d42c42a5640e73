/*
 * Fills the places that the hosted view offers with the builder's interface. useBuilder supplies
 * the state, and the panel sends its parts to different spots: the title with its menu and install
 * button, a refresh button portalled into the toolbar node, and the draft itself portalled into
 * the body node. One dialog name is held here, so at most one builder dialog is open; the title,
 * the menu and the log alert all set it. Without a draft path the body offers starter prompts, and
 * with one it shows the overview.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { createPortal } from 'react-dom'
import type { PluginSetupSummary } from '#shared/plugins/builder/draft.ts'
import { draftPlugin } from '#shared/plugins/builder/plugin-setup.ts'
import { t } from '../../../i18n/translate.ts'
import { pluginRoute } from '../../../navigation/hash-routes.ts'
import type { OnTryPlugin } from '../../../navigation/initial-prompts.ts'
import { ProjectTitleMenu } from '../../../project/frame/project-frame.tsx'
import type { HostedView } from '../../../project/hosted-workspace.ts'
import { takePendingBuilderPrompt } from '../../../project/plugins/builder-drafts.ts'
import {
  CheckIcon,
  GamepadIcon,
  GridIcon,
  PaletteIcon,
  PlugIcon,
  RefreshIcon,
  ServerIcon,
  SkillIcon,
  ToolboxIcon,
  ZapIcon,
} from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Alert, EmptyState } from '../../../ui/kit/messages.tsx'
import { Skeleton, Spinner } from '../../../ui/kit/waiting.tsx'
import type { MenuItem } from '../../../ui/overlays/menu.tsx'
import { PluginIcon } from '../../../widgets/plugins/plugin-icon.tsx'
import { BuilderDialog, type BuilderDialogName } from './builder-dialogs.tsx'
import { draftCheckLabel, draftCheckState } from './draft-checks.tsx'
import { DraftOverview } from './draft-overview.tsx'
import './builder-panel.css'
import '../../../project/plugins/commands/texts.ts'
import '../../../widgets/panel-layout/texts.ts'
import '../installed/share-texts.ts'
import '../installed/texts.ts'
import './starter-texts.ts'
import './texts.ts'
import { useBuilder, type Builder } from './use-builder.ts'

/**
 * Each id is also part of two text keys: 'skill' reads pluginBuilder.starter.skill.label for the
 * button and pluginBuilder.starter.skill.prompt for what is asked. A new starter therefore needs
 * both texts.
 */
const BUILDER_STARTERS = [
  { id: 'skill', StarterIcon: SkillIcon },
  { id: 'panel', StarterIcon: GridIcon },
  { id: 'tool', StarterIcon: ToolboxIcon },
  { id: 'mcp', StarterIcon: ServerIcon },
  { id: 'hook', StarterIcon: ZapIcon },
  { id: 'projectType', StarterIcon: GamepadIcon },
  { id: 'theme', StarterIcon: PaletteIcon },
]

interface PluginBuilderPanelProps {
  sessionId: string
  view: HostedView
  onChange: (summary: PluginSetupSummary) => void
  onTryPlugin: OnTryPlugin
}

/** Draws a workspace's draft into the plugin panel, and its name and the install button into the top bar. */
export function PluginBuilderPanel({ sessionId, view, onChange, onTryPlugin }: PluginBuilderPanelProps) {
  const builder = useBuilder(sessionId, view, onChange)
  const [dialog, setDialog] = useState<BuilderDialogName>()
  // An effect event calls the latest view.ask without making it a dependency. As a dependency, a
  // new function identity would run the effect below again for the same session.
  const ask = useEffectEvent(view.ask)
  useEffect(() => {
    // Asks the prompt left for this session, if there is one. The test is for undefined, so an
    // empty string would still be passed on.
    const prompt = takePendingBuilderPrompt(sessionId)
    if (prompt !== undefined) ask(prompt)
  }, [sessionId])

  // The assertions on state below rely on useBuilder giving installed only together with state. An
  // error doesn't hide a loaded draft: the alert is drawn above it, and the skeleton appears only
  // while both are absent.
  const { state, error, installed } = builder
  return (
    <>
      <BuilderTitle builder={builder} onDialog={setDialog} />
      {createPortal(
        <IconButton
          size="sm"
          label={t('pluginBuilder.refresh')}
          disabled={builder.blocked}
          onClick={builder.refresh}
        >
          <RefreshIcon size="sm" className={classes(builder.running === 'refresh' && 'spin')} />
        </IconButton>,
        view.nodes.toolbar,
      )}
      {createPortal(
        <section className="builder-panel" aria-label={t('panels.plugin')}>
          {error && <Alert tone="danger" title={error} />}
          {installed && state!.logErrors > 0 && (
            <Alert
              tone="danger"
              title={t('pluginBuilder.installedErrors', { count: state!.logErrors })}
              action={
                <Button size="sm" onClick={() => setDialog('log')}>
                  {t('pluginLog.viewLog')}
                </Button>
              }
            />
          )}
          {!state && !error && <Skeleton height={120} />}
          {state &&
            (state.draft.path === undefined ? (
              <NoDraft builder={builder} />
            ) : (
              <DraftOverview
                builder={builder}
                draft={state.draft}
                onEditIcon={() => setDialog('icon')}
                onTryPlugin={onTryPlugin}
              />
            ))}
        </section>,
        view.nodes.body,
      )}
      {dialog && <BuilderDialog name={dialog} builder={builder} onClose={() => setDialog(undefined)} />}
    </>
  )
}

interface BuilderTitleProps {
  builder: Builder
  onDialog: (name: BuilderDialogName) => void
}

/**
 * The install button needs a readable plugin in the draft, whereas the menu needs just the state,
 * so a workspace without a draft can still be deleted.
 */
function BuilderTitle({ builder, onDialog }: BuilderTitleProps) {
  const { state, sessionId, title, installed, isCurrent, blocked } = builder
  const plugin = state?.draft.plugin
  // The wording follows the summary's pluginId, while the question about added asks follows the
  // installed plugin. The two are separate conditions and shouldn't be merged.
  const isUpdate = state?.summary.pluginId !== undefined
  // An update that asks for more goes through a dialog first. With one added ask the click opens
  // 'asks-more'; with none, or on a first install, it calls install directly.
  const asksForMore = installed !== undefined && (state?.draft.update?.asks.added ?? []).length > 0
  return (
    <ProjectTitleMenu
      name={title}
      icon={
        plugin && (
          <PluginIcon
            plugin={{ id: draftPlugin(sessionId), icon: plugin.icon }}
            setupId={sessionId}
            name={plugin.displayName}
            size={16}
          />
        )
      }
      status={<DraftStatus builder={builder} />}
      menu={state ? titleMenu(builder, onDialog) : []}
    >
      {plugin && (
        <Button
          size="sm"
          variant="primary"
          icon={builder.running === 'install' ? <Spinner size={14} /> : isCurrent && <CheckIcon size="sm" />}
          disabled={blocked || isCurrent}
          onClick={() => (asksForMore ? onDialog('asks-more') : builder.install())}
        >
          {t(
            isCurrent ? 'pluginBuilder.installed' : isUpdate ? 'pluginStore.update' : 'pluginBuilder.install',
          )}
        </Button>
      )}
    </ProjectTitleMenu>
  )
}

/**
 * The order matters: while the agent works, the status says so whatever the last checks found, and
 * a workspace without a draft path has no status at all.
 */
function DraftStatus({ builder: { agentBusy, state, hasUninstalledChanges } }: { builder: Builder }) {
  if (agentBusy) return t('pluginBuilder.status.working')
  if (state?.draft.path === undefined) return null
  return (
    <>
      <span className={classes(draftCheckState(state.draft) === 'failed' && 'is-failed')}>
        {draftCheckLabel(state.draft)}
      </span>
      {hasUninstalledChanges && ` · ${t('pluginBuilder.uninstalledChanges')}`}
    </>
  )
}

/**
 * Call this only once state is loaded, as BuilderTitle does, since the draft is read without a
 * check. A draft that isn't installed gives change icon, separator, delete; an installed one also
 * gets its own entries and uninstall.
 */
function titleMenu(
  { state, installed, blocked: disabled }: Builder,
  onDialog: BuilderTitleProps['onDialog'],
): MenuItem[] {
  const { draft } = state!
  const items: MenuItem[] = []
  if (draft.plugin)
    items.push({ label: t('pluginIconPicker.change'), disabled, onSelect: () => onDialog('icon') })
  // Opening the plugin and viewing its log carry no disabled flag, so they stay usable while the
  // builder is blocked. Publish and export don't.
  if (installed) {
    items.push(
      { label: t('pluginBuilder.open'), onSelect: () => (location.hash = pluginRoute(installed.id)) },
      { label: t('pluginBuilder.publish.action'), disabled, onSelect: () => onDialog('publish') },
      { label: t('pluginStore.export'), disabled, onSelect: () => onDialog('export') },
      { label: t('pluginLog.viewLog'), onSelect: () => onDialog('log') },
    )
  }
  // Destructive entries follow. The separator is skipped when nothing stands above them, so a
  // workspace with neither plugin nor installation shows a single delete entry.
  if (items.length > 0) items.push('separator')
  if (installed) {
    items.push({
      label: t('pluginStore.uninstall'),
      danger: true,
      disabled,
      onSelect: () => onDialog('uninstall'),
    })
  }
  // Delete is offered in each state, and its label tells whether a draft or just the workspace
  // would go.
  items.push({
    label: t(draft.path === undefined ? 'pluginBuilder.deleteWorkspace' : 'pluginBuilder.deleteDraft'),
    danger: true,
    disabled,
    onSelect: () => onDialog('delete'),
  })
  return items
}

/**
 * Starters disappear while the agent is busy, so a second prompt can't be started from here in the
 * middle of its work.
 */
function NoDraft({ builder: { agentBusy, ask } }: { builder: Builder }) {
  if (agentBusy) return <EmptyState icon={<PlugIcon size="lg" />} title={t('pluginBuilder.writingDraft')} />
  return (
    <EmptyState
      icon={<PlugIcon size="lg" />}
      title={t('pluginBuilder.startTitle')}
      description={t('pluginBuilder.noDraftHint')}
      action={BUILDER_STARTERS.map(({ id, StarterIcon }) => (
        <Button
          key={id}
          size="sm"
          variant="ghost"
          icon={<StarterIcon size="sm" />}
          onClick={() => ask(t(`pluginBuilder.starter.${id}.prompt`))}
        >
          {t(`pluginBuilder.starter.${id}.label`)}
        </Button>
      ))}
    />
  )
}
