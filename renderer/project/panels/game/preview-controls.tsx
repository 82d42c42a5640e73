import { previewPageUrl } from '#shared/preview/preview-page.ts'
import { buildsWebPreview } from '#shared/projects/project-runtime.ts'
import { t } from '../../../i18n/translate.ts'
import { DockToolbarItem, DockToolbarMenu } from '../../../ui/dock/dock-toolbar.tsx'
import { CursorIcon, GamepadIcon, MoreIcon, RefreshIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import type { MenuItem } from '../../../ui/overlays/menu.tsx'
import { usePluginCommands } from '../../../widgets/plugins/plugin-commands.ts'
import '../texts.ts'
import '../tuning/texts.ts'
import './preview-controls.css'
import { PreviewPagePicker } from './preview-page-picker.tsx'
import { previewViewportMenu } from './preview-viewport-menu.tsx'
import type { Game } from './use-game.ts'

/** The toolbar of the game panel. */
export function PreviewControls({ game }: { game: Game }) {
  const { project, view, offered, drawer, setDrawer } = game
  const { status } = project.preview
  const { picking, playtests, currentUrl } = view
  const { commands, run } = usePluginCommands('game.more')
  const reloadItem = {
    label: t('workspace.reloadPreview'),
    icon: <RefreshIcon />,
    disabled: status !== 'ready',
    onSelect: game.reload,
  }
  const tuningItem = !buildsWebPreview(project) && {
    label: t('gameTuning.title'),
    checked: drawer === 'tuning',
    onSelect: () => setDrawer(drawer === 'tuning' ? undefined : 'tuning'),
  }
  const gameItems = [tuningItem, game.recordItem].filter((item) => item !== false && item !== undefined)
  const menu: MenuItem[] = [
    ...gameItems,
    ...(gameItems.length > 0 ? ['separator' as const] : []),
    ...(currentUrl
      ? [{ label: t('workspace.openInBrowser'), onSelect: () => openPreviewInBrowser(currentUrl) }]
      : []),
    {
      label: t('projectSettings.restartPreview'),
      disabled: status === 'waiting' || status === 'starting',
      onSelect: game.restart,
    },
    {
      label: t(`workspace.${drawer === 'logs' ? 'closeLogs' : 'logs'}`),
      onSelect: () => setDrawer(drawer === 'logs' ? undefined : 'logs'),
    },
    'separator',
    ...previewViewportMenu(view, offered),
    ...(commands.length > 0 ? ['separator' as const] : []),
    ...commands.map((command) => ({ label: command.title, onSelect: () => void run(command) })),
  ]
  return (
    <div className="preview-controls">
      <PreviewPagePicker
        path={view.currentPath}
        paths={view.knownPaths}
        disabled={!currentUrl}
        onNavigate={view.navigate}
      />
      <DockToolbarItem
        id="pick"
        menu={[
          {
            label: t('workspace.pickElement'),
            icon: <CursorIcon />,
            checked: picking.isOn,
            disabled: picking.disabled && !picking.isOn,
            onSelect: picking.toggle,
          },
        ]}
      >
        <IconButton
          size="sm"
          className="preview-pick-button"
          label={t(`workspace.${picking.isOn ? 'stopPicking' : 'pickElement'}`)}
          active={picking.isOn}
          disabled={picking.disabled && !picking.isOn}
          onClick={picking.toggle}
        >
          <CursorIcon />
        </IconButton>
      </DockToolbarItem>
      {playtests && (playtests.activeSessions > 0 || playtests.visible) && (
        <DockToolbarItem
          id="playtest"
          priority={2}
          menu={[
            {
              label: t('workspace.agentPlaytest'),
              icon: <GamepadIcon />,
              checked: playtests.visible,
              disabled: playtests.isPending,
              onSelect: playtests.toggle,
            },
          ]}
        >
          <Button
            size="sm"
            variant="ghost"
            className={classes('preview-agent-watch-button', playtests.visible && 'is-active')}
            icon={<GamepadIcon size="sm" />}
            title={t(`workspace.${playtests.visible ? 'hidePlaytest' : 'showPlaytest'}`)}
            aria-pressed={playtests.visible}
            disabled={playtests.isPending}
            onClick={playtests.toggle}
          >
            {t('workspace.agentPlaytest')}
          </Button>
        </DockToolbarItem>
      )}
      <DockToolbarItem id="refresh" priority={3} menu={[reloadItem]}>
        <IconButton size="sm" label={reloadItem.label} disabled={reloadItem.disabled} onClick={game.reload}>
          <RefreshIcon />
        </IconButton>
      </DockToolbarItem>
      <DockToolbarMenu
        placement="bottom-end"
        items={menu}
        trigger={(trigger) => (
          <IconButton {...trigger} size="sm" label={t('workspace.moreActions')}>
            <MoreIcon />
          </IconButton>
        )}
      />
    </div>
  )
}

function openPreviewInBrowser(url: string) {
  window.open(previewPageUrl(url, 'external'), '_blank', 'noopener,noreferrer')
}
