import { useState } from 'react'
import { USER_INSTRUCTIONS_MAX_CHARACTERS, type AgentInstructions } from '#shared/agent/agent-instructions.ts'
import { getAgentInstructions, saveAgentInstructions } from '../../client/requests/settings.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { readStored, writeStored } from '../../local-storage.ts'
import { Button } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { CodeBlock } from '../../ui/kit/code-block.tsx'
import { TextArea } from '../../ui/kit/fields.tsx'
import { Tabs } from '../../ui/kit/tabs.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { projectTypeLabel } from '../../widgets/project-list/project-types.ts'
import {
  SettingsDetailHeader,
  SettingsError,
  SettingsGroup,
  SettingsLoading,
  SettingsReadError,
} from '../parts/settings-layout.tsx'
import './agent-instructions-page.css'
import './texts.ts'

export function AgentInstructionsPage({ onBack }: { onBack: () => void }) {
  const { data, error, set } = useRead(['agent-instructions'], getAgentInstructions)
  return (
    <>
      <SettingsDetailHeader
        title={t('settings.agents.instructions.title')}
        description={t('settings.agents.instructions.description')}
        backLabel={t('settings.agents.back')}
        onBack={onBack}
      />
      {data && <OwnInstructions saved={data} onSaved={set} />}
      {data && <BuiltInInstructions entries={data.builtIn} />}
      {!data && (error ? <SettingsReadError error={error} /> : <SettingsLoading />)}
    </>
  )
}

/** Holds the text while it isn't saved, so that leaving the page loses nothing. */
const DRAFT_KEY = 'agent-instructions-draft'

interface OwnInstructionsProps {
  saved: AgentInstructions
  onSaved: (instructions: AgentInstructions) => void
}

function OwnInstructions({ saved: { custom, problem }, onSaved }: OwnInstructionsProps) {
  const [text, setText] = useState(() => readStored(DRAFT_KEY) ?? custom)
  const [isJustSaved, setJustSaved] = useState(false)
  const saving = useAction()
  const count = text.trim().length
  const isOver = count > USER_INSTRUCTIONS_MAX_CHARACTERS
  const isLocked = problem !== undefined || saving.busy
  const isChanged = text.trim() !== custom

  const edit = (next: string) => {
    setText(next)
    setJustSaved(false)
    writeStored(DRAFT_KEY, next.trim() === custom ? undefined : next)
  }
  const save = async () => {
    const answer = await saveAgentInstructions(text)
    onSaved(answer)
    setText(answer.custom)
    writeStored(DRAFT_KEY, undefined)
    setJustSaved(true)
  }
  return (
    <SettingsGroup
      bare
      className="agent-instructions"
      title={t('settings.agents.instructions.mine')}
      description={t('settings.agents.instructions.mineHint')}
    >
      <SettingsError error={problem && t('settings.agents.instructions.unreadable', { problem })} />
      <TextArea
        rows={8}
        value={text}
        disabled={isLocked}
        aria-label={t('settings.agents.instructions.mine')}
        placeholder={t('settings.agents.instructions.placeholder')}
        onChange={(event) => edit(event.target.value)}
      />
      <div className="agent-instructions-footer">
        <span className={classes('agent-instructions-count', isOver && 'is-over')}>
          {t('settings.agents.instructions.count', { count, max: USER_INSTRUCTIONS_MAX_CHARACTERS })}
        </span>
        <span role="status">{isJustSaved && t('settings.agents.instructions.saved')}</span>
        {isChanged && (
          <>
            <span>{t('settings.agents.instructions.unsaved')}</span>
            <Button size="sm" variant="ghost" disabled={isLocked} onClick={() => edit(custom)}>
              {t('common.discard')}
            </Button>
          </>
        )}
        <Button
          size="sm"
          variant="primary"
          icon={saving.busy && <Spinner size={14} />}
          disabled={isLocked || isOver || !isChanged}
          onClick={() => saving.run(save)}
        >
          {t('common.save')}
        </Button>
      </div>
      <SettingsError error={saving.error} />
    </SettingsGroup>
  )
}

function BuiltInInstructions({ entries }: { entries: AgentInstructions['builtIn'] }) {
  const [type, setType] = useState('web-game')
  const shown = entries.find((entry) => entry.type === type) ?? entries[0]
  if (!shown) return null
  return (
    <SettingsGroup
      bare
      className="agent-instructions"
      title={t('settings.agents.instructions.builtIn')}
      description={t('settings.agents.instructions.builtInHint')}
    >
      <Tabs
        variant="pills"
        label={t('settings.agents.instructions.builtIn')}
        value={shown.type}
        tabs={entries.map((entry) => ({ value: entry.type, label: instructionsTypeLabel(entry.type) }))}
        onChange={setType}
      />
      <CodeBlock title={instructionsTypeLabel(shown.type)} code={shown.text} />
      <p className="settings-muted">{t('settings.agents.instructions.fullHint')}</p>
    </SettingsGroup>
  )
}

function instructionsTypeLabel(type: string) {
  return type === 'plugin' ? t('settings.agents.instructions.pluginBuilder') : projectTypeLabel(type)
}
