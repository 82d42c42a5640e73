/*
 * Draws a mention as a chip with an icon and a readable name. The value says what is mentioned,
 * while the plugin list comes from the context, because chips are created by the editor's nodes
 * and get no props from the prompt's owner.
 */
import { createContext, useContext } from 'react'
import type { PluginMention } from '#shared/agent/turns.ts'
import type { ComposerPlugin } from '#shared/plugins/composer-capabilities.ts'
import { PlugIcon, SkillIcon } from '../../../ui/icons/icon-set.tsx'
import { PluginIcon } from '../../plugins/plugin-icon.tsx'
import { humanizeId } from '../mentions/humanize-id.ts'
import { isSamePlugin } from '../mentions/mention-suggestions.ts'
import './mention-chip.css'
import type { MentionValue } from './mention-decorations.ts'

/** Where chips find their plugins' icons. */
export const MentionPluginsContext = createContext<readonly ComposerPlugin[]>([])

export function MentionChip({ value }: { value: MentionValue }) {
  const plugins = useContext(MentionPluginsContext)
  // The title shows the token, the exact text that the chip replaces in the prompt.
  return (
    <span className="prompt-mention" data-mention={value.kind} title={value.token}>
      {value.kind === 'plugin' ? (
        <>
          <MentionPluginIcon mention={value.mention} plugins={plugins} size={13} />
          {value.mention.displayName}
        </>
      ) : (
        <>
          <SkillIcon size={13} />
          {humanizeId(value.name)}
        </>
      )}
    </span>
  )
}

interface MentionPluginIconProps {
  mention: PluginMention
  plugins: readonly ComposerPlugin[]
  size: number
}

/**
 * A mention can outlive its plugin in the list, for example in a restored draft. The generic plug
 * icon then takes the place of the plugin's own.
 */
export function MentionPluginIcon({ mention, plugins, size }: MentionPluginIconProps) {
  const plugin = plugins.find((each) => isSamePlugin(each, mention))
  return plugin ? (
    <PluginIcon plugin={plugin} name={plugin.displayName} size={size} />
  ) : (
    <PlugIcon size={size} />
  )
}
