import { useState } from 'react'
import { t } from '../../i18n/translate.ts'
import { DockToolbarItem, DockToolbarMenu } from '../../ui/dock/dock-toolbar.tsx'
import { MoreIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import './plugin-toolbar.css'
import './texts.ts'

const MAX_BUTTONS = 3

interface PluginToolbarProps<Command> {
  commands: readonly Command[]
  onRun: (command: Command) => Promise<unknown>
}

/** The first commands as buttons, the others in a menu. A command can't be started again while it runs. */
export function PluginToolbar<Command extends { id: string; title: string }>({
  commands,
  onRun,
}: PluginToolbarProps<Command>) {
  const [running, setRunning] = useState<readonly string[]>([])
  if (commands.length === 0) return null

  const entries = commands.map((command) => ({
    id: command.id,
    label: command.title,
    disabled: running.includes(command.id),
    onSelect: () => {
      setRunning((ids) => [...ids, command.id])
      void onRun(command).finally(() => setRunning((ids) => ids.filter((id) => id !== command.id)))
    },
  }))
  return (
    <div className="plugin-toolbar">
      {entries.slice(0, MAX_BUTTONS).map((entry) => (
        <DockToolbarItem key={entry.id} id={`command:${entry.id}`} menu={[entry]}>
          <Button
            size="sm"
            variant="ghost"
            title={entry.label}
            icon={entry.disabled && <Spinner size="sm" />}
            disabled={entry.disabled}
            aria-busy={entry.disabled}
            onClick={entry.onSelect}
          >
            <span className="plugin-toolbar-label">{entry.label}</span>
          </Button>
        </DockToolbarItem>
      ))}
      {entries.length > MAX_BUTTONS && (
        <DockToolbarMenu
          placement="bottom-end"
          items={entries.slice(MAX_BUTTONS)}
          trigger={(trigger) => (
            <IconButton {...trigger} size="sm" label={t('pluginCommands.more')}>
              <MoreIcon />
            </IconButton>
          )}
        />
      )}
    </div>
  )
}
