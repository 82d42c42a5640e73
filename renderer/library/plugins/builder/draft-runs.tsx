import { useState } from 'react'
import type { DraftRunTarget } from '#shared/plugins/builder/api.ts'
import type { DraftNative, DraftPluginSummary, PluginDraftView } from '#shared/plugins/builder/draft.ts'
import { t } from '../../../i18n/translate.ts'
import { PluginChangesList } from '../../../project/plugins/commands/plugin-changes-list.tsx'
import { CommandIcon, HistoryIcon, ToolboxIcon, ZapIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { Sheet } from '../../../ui/overlays/dialog.tsx'
import { FullAccessWarning, PluginCapabilityList } from '../../../widgets/plugins/capabilities.tsx'
import { PluginSection } from '../catalog/page-parts.tsx'
import { DraftRunDialog } from './draft-run-dialog.tsx'
import '../../../project/plugins/commands/texts.ts'
import './texts.ts'
import type { Builder } from './use-builder.ts'

/** A tool, command or hook of a draft's native code. */
export interface RunChoice {
  kind: 'tool' | 'command' | 'hook'
  title: string
  target: DraftRunTarget
  /** The JSON schema of its input. */
  input?: Record<string, unknown>
  takesInput: boolean
}

const KIND_ICONS = { tool: ToolboxIcon, command: CommandIcon, hook: ZapIcon }

interface DraftCodeRunsProps {
  builder: Builder
  draft: PluginDraftView
  plugin: DraftPluginSummary & { native: DraftNative }
}

/** Asks whether the draft's code may run, and then runs any part of it. */
export function DraftCodeRuns({ builder, draft, plugin: { asks, native } }: DraftCodeRunsProps) {
  const [chosen, setChosen] = useState<RunChoice>()
  const [showsChanges, setShowsChanges] = useState(false)
  if (!draft.runAllowed) {
    return (
      <PluginSection title={t('pluginBuilder.tryCode')}>
        <p className="plugin-note">{t('pluginBuilder.allowRunHint')}</p>
        <PluginCapabilityList capabilities={asks} />
        <FullAccessWarning asks={asks} />
        <Button
          size="sm"
          className="draft-section-action"
          icon={builder.running === 'allow-run' && <Spinner size={14} />}
          disabled={builder.blocked}
          onClick={() => builder.allowRun(native.key)}
        >
          {t('pluginBuilder.allowRun')}
        </Button>
      </PluginSection>
    )
  }
  return (
    <PluginSection title={t('pluginBuilder.tryCode')}>
      <p className="plugin-note">{t('pluginBuilder.tryCodeHint')}</p>
      <ul className="draft-rows">
        {runChoices(native).map((choice) => {
          const { kind, title } = choice
          const KindIcon = KIND_ICONS[kind]
          return (
            <li key={`${kind} ${title}`}>
              <KindIcon />
              <span className="draft-row-name" title={title}>
                {title}
              </span>
              <small>{t(`pluginBuilder.runKind.${kind}`)}</small>
              <Button
                size="sm"
                aria-label={t('pluginBuilder.runNamed', { name: title })}
                disabled={builder.blocked}
                onClick={() => setChosen(choice)}
              >
                {t('pluginBuilder.run')}
              </Button>
            </li>
          )
        })}
      </ul>
      <Button
        size="sm"
        variant="ghost"
        className="draft-section-action"
        icon={<HistoryIcon size="sm" />}
        onClick={() => setShowsChanges(true)}
      >
        {t('pluginChanges.history')}
      </Button>
      {showsChanges && (
        <Sheet open title={builder.title} onClose={() => setShowsChanges(false)}>
          <PluginChangesList
            projectId={builder.projectId!}
            busy={builder.agentBusy}
            onUndone={() => void builder.reload()}
          />
        </Sheet>
      )}
      {chosen && <DraftRunDialog builder={builder} choice={chosen} onClose={() => setChosen(undefined)} />}
    </PluginSection>
  )
}

function runChoices({ tools, commands, hooks }: DraftNative): RunChoice[] {
  return [
    ...tools.map(({ name, input }) => ({
      kind: 'tool' as const,
      title: name,
      target: { tool: name },
      input,
      takesInput: true,
    })),
    ...commands.map(({ id, title, input }) => ({
      kind: 'command' as const,
      title,
      target: { command: id },
      input,
      takesInput: input !== undefined,
    })),
    ...hooks.map((hook) => ({ kind: 'hook' as const, title: hook, target: { hook }, takesInput: true })),
  ]
}
