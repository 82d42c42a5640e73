/*
 * Shows the settings of one coding agent: its permission mode, its switches and the path of its
 * program. A mode or switch is saved as soon as it changes, in a change that holds only that
 * field, while the path waits until its form is submitted. The values on show come from `agent`,
 * so the parent has to pass an updated one after a save. The path form is there even when the
 * agent is not installed, so a path can still be entered then.
 */
import { useState } from 'react'
import type { AgentRuntimeChange, AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import {
  agentPermissionModes,
  fullAccessPermissionMode,
  isBuiltInAgentRuntimeId,
} from '#shared/agent/agent-runtimes.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { RadioGroup } from '../../../ui/kit/choices.tsx'
import { Field, PathInput } from '../../../ui/kit/fields.tsx'
import { SettingsGroup } from '../../parts/settings-layout.tsx'
import { SwitchRow } from '../../parts/switch-row.tsx'
import './coding-agents.css'
import './texts.ts'

/** The text keys of each agent's modes, in the order of `agentPermissionModes`. */
const PERMISSION_MODE_LABELS = {
  'claude-code-cli': ['claudeDefault', 'claudeAcceptEdits', 'claudeAuto', 'claudeBypass'],
  'codex-cli': ['codexWorkspace', 'codexFullAccess'],
  'opencode-cli': ['openCodeRules', 'openCodeAllow'],
  plugin: ['pluginRules', 'pluginAllow'],
} as const

interface ConfigurationProps {
  agent: AgentRuntimeStatus
  disabled: boolean
  /** Resolves to whether it was saved. */
  onSave: (change: AgentRuntimeChange) => Promise<boolean>
}

export function AgentConfiguration({ agent, disabled, onSave }: ConfigurationProps) {
  // `identifyAsBrivalto` has three cases: `undefined` hides its switch, while `false` still shows
  // it, turned off. The switch for continuing is left out for an agent that comes from a plugin.
  const { name, installed, identifyAsBrivalto } = agent
  return (
    <SettingsGroup
      title={t('codingAgents.configuration')}
      description={installed && t('codingAgents.cliConfigHint', { name })}
    >
      {installed && <Permissions agent={agent} onSave={onSave} />}
      {installed && !agent.plugin && (
        <SwitchRow
          title={t('codingAgents.autoContinue')}
          description={t('codingAgents.autoContinueHint', { name })}
          checked={agent.autoContinue}
          onChange={(autoContinue) => onSave({ autoContinue })}
        />
      )}
      {installed && identifyAsBrivalto !== undefined && (
        <SwitchRow
          title={t('codingAgents.identifyAsBrivalto')}
          description={t('codingAgents.identifyAsBrivaltoHint')}
          checked={identifyAsBrivalto}
          onChange={(checked) => onSave({ identifyAsBrivalto: checked })}
        />
      )}
      <ExecutableForm agent={agent} disabled={disabled} onSave={onSave} />
    </SettingsGroup>
  )
}

/**
 * The warning depends on the mode stored in `agent`, so it appears when the parent passes the new
 * mode, not at the click itself.
 */
function Permissions({ agent, onSave }: Omit<ConfigurationProps, 'disabled'>) {
  const { id, name, permissionMode } = agent
  return (
    <div className="settings-fields coding-agent-permissions">
      <h3>{t('codingAgents.permissions')}</h3>
      <RadioGroup
        label={t('codingAgents.permissions')}
        value={permissionMode}
        options={agentPermissionOptions(agent)}
        onChange={(mode) => onSave({ permissionMode: mode })}
      />
      {permissionMode === fullAccessPermissionMode(id) && (
        <p className="coding-agent-warning" role="status">
          {t('settings.agents.permissionFullNote')}
        </p>
      )}
      <p className="settings-muted">{t('codingAgents.permissionModesHint', { name })}</p>
    </div>
  )
}

/**
 * Modes and labels are paired by position: the second mode of `codex-cli` gets `codexFullAccess`.
 * A mode that is added or moved needs the same change in `PERMISSION_MODE_LABELS`, because the `!`
 * hides a missing label from the type check and the text key would end in "undefined".
 */
function agentPermissionOptions({ id, name }: AgentRuntimeStatus) {
  // Ids that are not built in have no entry of their own and share the labels under `plugin`.
  const labels = PERMISSION_MODE_LABELS[isBuiltInAgentRuntimeId(id) ? id : 'plugin']
  return agentPermissionModes(id).map((value, index) => ({
    value,
    label: t(`codingAgents.permissionMode.${labels[index]!}`),
    description: t(`codingAgents.permissionModeHint.${labels[index]!}`, { name }),
  }))
}

function ExecutableForm({ agent, disabled, onSave }: ConfigurationProps) {
  const { binaryPath, binarySource, configuredBinaryPath = '' } = agent
  /** `undefined` until the person types, so that a new read never replaces their text. */
  const [typed, setTyped] = useState<string>()
  // The trimmed path is compared and saved, while the input shows the text as typed. A space added
  // after the stored path therefore does not enable the save button.
  const path = (typed ?? configuredBinaryPath).trim()
  const canSave = !disabled && path !== configuredBinaryPath

  // Only a successful save drops the typed text, and the field then follows the stored path again.
  // When `onSave` resolves to `false`, the text stays for another try.
  const save = async () => {
    if (await onSave({ binaryPath: path })) setTyped(undefined)
  }
  // Names the program from the agent's status, with its source in front when that is known. This
  // can differ from the field, which holds only the configured path.
  const hint = (
    <>
      {t('codingAgents.executableHint')}{' '}
      {binaryPath && binarySource && `${t(`codingAgents.binarySource.${binarySource}`)}: `}
      {binaryPath && <code>{binaryPath}</code>}
    </>
  )
  return (
    <form
      className="settings-fields coding-agent-executable"
      onSubmit={(event) => {
        // Stops the browser from loading the page anew. The test of `canSave` after it also covers
        // a submit that does not come from the button.
        event.preventDefault()
        if (canSave) void save()
      }}
    >
      <Field label={t('codingAgents.executable')} hint={hint}>
        {(control) => (
          <div className="coding-agent-input-line">
            <PathInput
              {...control}
              placeholder={t('codingAgents.executablePlaceholder')}
              value={typed ?? configuredBinaryPath}
              onChange={setTyped}
            />
            <Button type="submit" disabled={!canSave}>
              {t('common.save')}
            </Button>
          </div>
        )}
      </Field>
    </form>
  )
}
