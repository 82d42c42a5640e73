import { useEffect, useRef, useState } from 'react'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { blobUrl } from '../../../client/blob-url.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { getPluginScreenshot, restartPlugin } from '../../../client/requests/plugin-store.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { ArrowRightIcon, MoreIcon, SparklesIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Switch } from '../../../ui/kit/choices.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Tabs } from '../../../ui/kit/tabs.tsx'
import { PopoverMenu } from '../../../ui/overlays/menu.tsx'
import { ConsentRequest, PluginCapabilityList } from '../../../widgets/plugins/capabilities.tsx'
import { plainText } from '../../../widgets/plugins/plain-text.ts'
import { PluginIcon } from '../../../widgets/plugins/plugin-icon.tsx'
import { PluginAddsList, pluginAddsRows } from '../catalog/adds.tsx'
import { PluginBadges } from '../catalog/badges.tsx'
import { PluginPageHeader, PluginScreenshots } from '../catalog/page-parts.tsx'
import { BackgroundRunningPrompt } from './background-prompt.tsx'
import {
  isOfficialInstalledPlugin,
  isPersonalPlugin,
  isPluginEnabled,
  needsSetupAfterAdding,
  waitsForConsent,
  type PluginVersionGroup,
} from './installed-plugins.ts'
import { PluginInformation } from './plugin-information.tsx'
import { hasSettingsPanel, PluginSettingsPanel } from './settings/settings-panel.tsx'
import { PluginSkillList } from './skill-list.tsx'
import { pluginTryChoice, PluginTryPopover } from './try-popover.tsx'
import { blockedVersionsOf } from './update-rules.ts'
import type { Installed } from './use-installed.tsx'
import { updateLabel } from './use-plugin-updates.ts'
import './plugin-page.css'
import '../../../project/plugins/texts.ts'
import '../catalog/texts.ts'
import '../../../project/plugins/commands/texts.ts'
import '../../../widgets/plugins/texts.ts'
import './share-texts.ts'
import './texts.ts'

type PageTab = 'about' | 'skills' | 'settings'

interface PluginPageProps {
  installed: Installed
  group: PluginVersionGroup
  /** A hidden page keeps its state and asks its plugin nothing. */
  hidden?: boolean
  onSearch: (keyword: string) => void
}

/** The page of an installed plugin. Give it the plugin's id as its key. */
export function PluginPage({ installed, group, hidden = false, onSearch }: PluginPageProps) {
  const { plugin } = group
  const { id, displayName, examples, skills } = plugin
  const action = useAction()
  const [chosenTab, setTab] = useState<PageTab>()
  const tryAnchor = useRef<HTMLElement>(null)
  const [tryPrompt, setTryPrompt] = useState<string>()
  const isOn = isPluginEnabled(plugin)
  const isPersonal = isPersonalPlugin(plugin)
  const target = installed.targets.get(id)
  const bridge = desktopBridge()

  const tabs: { value: PageTab; label: string; count?: number }[] = [
    { value: 'about', label: t('plugins.about') },
  ]
  if (skills.length > 0) tabs.push({ value: 'skills', label: t('plugins.skills'), count: skills.length })
  if (hasSettingsPanel(plugin)) tabs.push({ value: 'settings', label: t('common.settings') })
  const [opensOnSettings] = useState(installed.addedLast === id && needsSetupAfterAdding(plugin))
  const wantedTab = chosenTab ?? (opensOnSettings ? 'settings' : 'about')
  const tab = tabs.find(({ value }) => value === wantedTab)?.value ?? 'about'

  const askWhereToTry = (prompt: string, button: HTMLElement) => {
    const isOpenHere = tryPrompt !== undefined && tryAnchor.current === button
    tryAnchor.current = button
    setTryPrompt(isOpenHere ? undefined : prompt)
  }
  const revealSkill =
    bridge?.revealPluginSkill &&
    ((skillId: string) => void bridge.revealPluginSkill!(id, skillId).then(action.clearError, action.fail))
  const panels = {
    about: <AboutPanel plugin={plugin} onTry={askWhereToTry} />,
    skills: <PluginSkillList plugin={plugin} onBrowse={revealSkill} />,
    settings: (
      <PluginSettingsPanel
        plugin={plugin}
        active={!hidden && tab === 'settings'}
        safeMode={installed.safeMode}
      />
    ),
  }
  return (
    <article className="installed-page" aria-label={displayName} hidden={hidden}>
      <PluginPageHeader
        tile={<PluginIcon plugin={plugin} name={displayName} size={40} />}
        title={displayName}
        description={plugin.description}
        badges={
          <PluginBadges
            official={isOfficialInstalledPlugin(plugin)}
            marks={[plugin.beta && 'beta', plugin.origin?.type === 'development' && 'development']}
          />
        }
      >
        {isPersonal && (
          <Button icon={<SparklesIcon size="sm" />} onClick={() => installed.openBuilder(id)}>
            {t('plugins.editWithAi')}
          </Button>
        )}
        {target && (
          <Button
            variant="primary"
            disabled={installed.busy || action.busy}
            onClick={() =>
              installed.openAddDialog(target.listed ? { listed: target.listed } : { source: target.source })
            }
          >
            {updateLabel(target)}
          </Button>
        )}
        {isOn && examples.length > 0 && (
          <Button
            variant={target || isPersonal ? 'secondary' : 'primary'}
            aria-haspopup="dialog"
            aria-expanded={tryPrompt !== undefined}
            onClick={({ currentTarget }) => askWhereToTry(examples[0]!, currentTarget)}
          >
            {t('plugins.tryNow')}
          </Button>
        )}
        {isPersonal && !target && (
          <Button
            variant="primary"
            disabled={installed.busy || action.busy}
            onClick={() => installed.showPublish(plugin)}
          >
            {t('pluginBuilder.publish.action')}
          </Button>
        )}
        <PopoverMenu
          placement="bottom-end"
          items={installed.moreActions(
            group,
            isPersonal
              ? [
                  {
                    label: t('pluginStore.export'),
                    disabled: installed.busy || action.busy,
                    onSelect: () => installed.showExport(plugin),
                  },
                ]
              : [],
          )}
          trigger={(trigger) => (
            <IconButton {...trigger} label={t('plugins.moreActionsFor', { name: displayName })}>
              <MoreIcon />
            </IconButton>
          )}
        />
      </PluginPageHeader>
      {tryPrompt !== undefined && !hidden && (
        <PluginTryPopover
          {...pluginTryChoice(plugin)}
          prompt={tryPrompt}
          anchor={tryAnchor}
          onTry={installed.onTryPlugin}
          onClose={() => setTryPrompt(undefined)}
        />
      )}

      {action.error && <Alert tone="danger" title={action.error} />}
      {plugin.developmentError && (
        <Alert tone="danger" title={t('pluginStore.developmentError')}>
          {plugin.developmentError}
        </Alert>
      )}
      {blockedVersionsOf(group.versions, installed.market).map(({ version, reason }) => (
        <Alert
          key={version}
          tone="danger"
          title={t('pluginStore.blocked', { version, reason: plainText(reason) })}
        />
      ))}
      {isOn && plugin.quarantined && (
        <Alert
          tone="danger"
          title={t('pluginLog.quarantined')}
          action={
            <div className="installed-line">
              <Button size="sm" variant="ghost" onClick={() => installed.showLog(plugin)}>
                {t('pluginLog.viewLog')}
              </Button>
              <Button
                size="sm"
                disabled={action.busy}
                onClick={() => action.run(() => restartPlugin(id).then(installed.refreshInstalled))}
              >
                {t('pluginLog.turnOnAgain')}
              </Button>
            </div>
          }
        >
          {t('pluginLog.quarantinedHint')}
        </Alert>
      )}
      {waitsForConsent(plugin) && (
        <>
          <Alert tone="warning" title={t('projectPlugins.status.needs-consent')} />
          <ConsentRequest
            name={displayName}
            asks={plugin.missing}
            disabled={installed.busy || action.busy}
            onAllow={() => installed.setEveryProject(plugin, true)}
          />
        </>
      )}
      {isOn && (
        <ProjectScope installed={installed} plugin={plugin} disabled={installed.busy || action.busy} />
      )}
      {!hidden && plugin.screenshots.length > 0 && <InstalledPluginScreenshots plugin={plugin} />}

      <div className="installed-columns">
        <div className="installed-main">
          {tabs.length > 1 && (
            <Tabs variant="pills" label={displayName} tabs={tabs} value={tab} onChange={setTab} />
          )}
          {tabs.map(({ value, label }) => (
            <div
              key={value}
              className="installed-panel"
              hidden={value !== tab}
              {...(tabs.length > 1 && { role: 'tabpanel', 'aria-label': label })}
            >
              {panels[value]}
            </div>
          ))}
        </div>
        <PluginInformation installed={installed} group={group} onSearch={onSearch} />
      </div>
    </article>
  )
}

function ProjectScope({
  installed,
  plugin,
  disabled,
}: {
  installed: Installed
  plugin: InstalledPluginView
  disabled: boolean
}) {
  const background = desktopBridge()?.backgroundRunning
  const hasSessions = plugin.capabilities.includes('sessions')
  const isConnected =
    hasSessions && plugin.everyProject && plugin.grants?.allowed.includes('sessions') && !installed.safeMode
  const hint = hasSessions ? 'pluginStore.sessionScopeHint' : 'pluginStore.scopeHint'
  return (
    <>
      {/* What no project can turn on is on everywhere, until the person turns it off in its log. */}
      {(!plugin.appOnly || !plugin.everyProject) && (
        <div className="installed-card is-row">
          <div>
            <strong>{t('plugins.scopeEveryProject')}</strong>
            <p className="installed-note">{t(plugin.appOnly ? 'pluginStore.scopeAllows' : hint)}</p>
          </div>
          <Switch
            label={t('plugins.everyProjectSwitch', { name: plugin.displayName })}
            checked={plugin.everyProject}
            disabled={disabled}
            onChange={(on) => installed.setEveryProject(plugin, on)}
          />
        </div>
      )}
      {isConnected && background && <BackgroundRunningPrompt setting={background} />}
    </>
  )
}

function AboutPanel({
  plugin,
  onTry,
}: {
  plugin: InstalledPluginView
  onTry: (prompt: string, button: HTMLElement) => void
}) {
  const { longDescription, examples, capabilities } = plugin
  const isOn = isPluginEnabled(plugin)
  const adds = pluginAddsRows(plugin.adds)
  return (
    <>
      {longDescription && <p className="installed-about">{plainText(longDescription, 10_000)}</p>}
      {examples.length > 0 && (
        <section className="plugin-section">
          <h2>{t('plugins.tryIt')}</h2>
          {examples.map((example, at) => (
            <button
              key={at}
              type="button"
              className="installed-card is-row"
              aria-haspopup="dialog"
              disabled={!isOn}
              onClick={({ currentTarget }) => onTry(example, currentTarget)}
            >
              <span>{plainText(example)}</span>
              <ArrowRightIcon size="sm" />
            </button>
          ))}
          {!isOn && (
            <p className="installed-note" role="status">
              {t('plugins.enableToTry')}
            </p>
          )}
        </section>
      )}
      {adds.length > 0 && (
        <section className="plugin-section">
          <h2>{t('pluginStore.adds')}</h2>
          <PluginAddsList rows={adds} />
        </section>
      )}
      {capabilities.length > 0 && (
        <section className="plugin-section">
          <h2>{t('pluginStore.asksFor')}</h2>
          <PluginCapabilityList capabilities={capabilities} />
        </section>
      )}
    </>
  )
}

/** Unmounting releases the pictures. One that fails to load is left out. */
function InstalledPluginScreenshots({
  plugin: { id, revision, screenshots },
}: {
  plugin: InstalledPluginView
}) {
  const [urls, setUrls] = useState<(string | undefined)[]>([])
  const count = screenshots.length
  useEffect(() => {
    const leave = new AbortController()
    const load = (index: number) =>
      getPluginScreenshot(id, index, leave.signal)
        .then((image) => blobUrl(image, leave.signal))
        .catch(() => undefined)
    void Promise.all(Array.from({ length: count }, (_, index) => load(index))).then(
      (loaded) => leave.signal.aborted || setUrls(loaded),
    )
    return () => leave.abort()
  }, [id, revision, count])
  const shots = screenshots.flatMap(({ caption }, at) => (urls[at] ? { src: urls[at], caption } : []))
  return <PluginScreenshots shots={shots} />
}
