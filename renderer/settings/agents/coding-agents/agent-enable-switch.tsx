/*
 * Turns a coding agent on or off, with a dialog in between when an agent from a plugin is turned
 * on. Other changes reach `onChange` directly. Closing the dialog without confirming calls
 * nothing, so the agent keeps its state.
 */
import { useState } from 'react'
import type { AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Switch } from '../../../ui/kit/choices.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import './coding-agents.css'
import './texts.ts'

interface AgentEnableSwitchProps {
  agent: AgentRuntimeStatus
  /** Its own save is under way, so it shows the value being saved. */
  saving: boolean
  disabled: boolean
  onChange: (enabled: boolean) => void
}

/** A plugin's agent starts a program that the plugin names, so the person sees that command first. */
export function AgentEnableSwitch({ agent, saving, disabled, onChange }: AgentEnableSwitchProps) {
  const [isAsking, setAsking] = useState(false)
  // The dialog closes before the change is reported, so it does not stay open while the parent
  // saves.
  const confirm = () => {
    setAsking(false)
    onChange(true)
  }
  // `enabled !== saving` flips the value during a save: an agent that is off shows as on while it
  // is being turned on, and the reverse. Without a save the switch shows `enabled` itself.
  return (
    <>
      <Switch
        label={t('codingAgents.enable', { name: agent.name })}
        checked={agent.enabled !== saving}
        disabled={disabled}
        onChange={(enabled) => (enabled && agent.plugin ? setAsking(true) : onChange(enabled))}
      />
      {isAsking && (
        <TurnOnPluginAgentDialog agent={agent} onClose={() => setAsking(false)} onConfirm={confirm} />
      )}
    </>
  )
}

interface TurnOnDialogProps {
  agent: AgentRuntimeStatus
  onClose: () => void
  onConfirm: () => void
}

/**
 * Rendered only after the switch has found a plugin on the agent, which is what the `!` on
 * `agent.plugin` relies on.
 */
function TurnOnPluginAgentDialog({ agent, onClose, onConfirm }: TurnOnDialogProps) {
  return (
    <Dialog
      open
      size="sm"
      title={t('codingAgents.turnOnTitle', { name: agent.name })}
      description={t('codingAgents.turnOnDescription', { plugin: agent.plugin! })}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button variant="primary" onClick={onConfirm}>
            {t('codingAgents.turnOn')}
          </Button>
        </>
      }
    >
      <code className="coding-agent-launch">{agent.launch}</code>
    </Dialog>
  )
}
