import { useEffect, useEffectEvent } from 'react'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { GlobeIcon, PlayIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { EmptyState } from '../../../ui/kit/messages.tsx'
import { PluginCapabilityList } from '../../../widgets/plugins/capabilities.tsx'
import { usePluginCommands } from '../../../widgets/plugins/plugin-commands.ts'
import '../texts.ts'
import './game-start-card.css'

const ERROR_TIME = 8000

interface GameStartCardProps {
  /** The web preview is on, but the project has nothing for it. */
  noWebProject?: boolean
  onOpenSettings: () => void
}

/** In the game panel of a project that has no web game. A plugin may start it in its engine. */
export function GameStartCard({ noWebProject = false, onOpenSettings }: GameStartCardProps) {
  const { commands, run, waiting: allWaiting, allow } = usePluginCommands('game.start')
  const allowing = useAction()
  const clearError = useEffectEvent(allowing.clearError)
  useEffect(() => {
    if (!allowing.error) return
    const timer = setTimeout(() => clearError(), ERROR_TIME)
    return () => clearTimeout(timer)
  }, [allowing.error])

  const waiting = commands.length > 0 ? [] : allWaiting
  const canPlay = commands.length > 0 || waiting.length > 0
  const state = canPlay ? 'playInEngine' : noWebProject ? 'noWebProject' : 'webPreviewOff'
  const variant = (index: number) => (index === 0 ? 'primary' : 'secondary')
  return (
    <EmptyState
      fill
      icon={canPlay ? <PlayIcon size="lg" /> : <GlobeIcon size="lg" />}
      title={t(`workspace.${state}`)}
      description={
        <>
          {waiting[0]
            ? t('workspace.allowEngineHint', { name: waiting[0].displayName })
            : t(`workspace.${state}Hint`)}
          {allowing.error && (
            <span className="game-start-error" role="alert">
              {allowing.error}
            </span>
          )}
        </>
      }
      action={
        <>
          {commands.map((command, index) => (
            <Button key={command.id} variant={variant(index)} onClick={() => void run(command)}>
              {command.title}
            </Button>
          ))}
          {waiting.map(({ id, displayName: name, capabilities }) => (
            <div key={id} className="game-start-rights">
              <strong>{t('workspace.allowPluginLets', { name })}</strong>
              <PluginCapabilityList capabilities={capabilities} />
            </div>
          ))}
          {waiting.map((plugin, index) => (
            <Button
              key={plugin.id}
              variant={variant(index)}
              disabled={allowing.busy}
              onClick={() => void allowing.run(() => allow(plugin))}
            >
              {t('workspace.allowPlugin', { name: plugin.displayName })}
            </Button>
          ))}
          <Button variant={canPlay ? 'ghost' : 'secondary'} onClick={onOpenSettings}>
            {t('workspace.openProjectSettings')}
          </Button>
        </>
      }
    />
  )
}

/** Other ways to start a game whose preview failed. */
export function GameStartCommands() {
  const { commands, run } = usePluginCommands('game.start')
  return commands.map((command) => (
    <Button key={command.id} onClick={() => void run(command)}>
      {command.title}
    </Button>
  ))
}
