import { useState } from 'react'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { FRONT_MATTER } from '#shared/skills/skill-files.ts'
import { getPluginSkillContent } from '../../../client/requests/plugin-store.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { ChevronDownIcon, ChevronRightIcon, FolderOpenIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { MarkdownContent } from '../../../ui/markdown/markdown-content.tsx'
import './texts.ts'

interface PluginSkillListProps {
  plugin: InstalledPluginView
  /** Shows a Skill's file in the file manager; absent in a browser. */
  onBrowse?: (skillId: string) => void
}

export function PluginSkillList({ plugin, onBrowse }: PluginSkillListProps) {
  const [openId, setOpenId] = useState<string>()
  return (
    <ul className="installed-skills">
      {plugin.skills.map(({ id, name, description }) => (
        <li key={id}>
          <div className="installed-skill">
            <button
              type="button"
              aria-expanded={id === openId}
              onClick={() => setOpenId(id === openId ? undefined : id)}
            >
              {id === openId ? <ChevronDownIcon size="sm" /> : <ChevronRightIcon size="sm" />}
              <code>{name}</code>
              <small title={description}>{description}</small>
            </button>
            {onBrowse && (
              <IconButton
                size="sm"
                label={t('plugins.showNameInFolder', { name })}
                onClick={() => onBrowse(id)}
              >
                <FolderOpenIcon size="sm" />
              </IconButton>
            )}
          </div>
          {id === openId && (
            <div className="installed-skill-content">
              <SkillContent plugin={plugin} skillId={id} />
            </div>
          )}
        </li>
      ))}
    </ul>
  )
}

function SkillContent({
  plugin: { id, revision },
  skillId,
}: {
  plugin: InstalledPluginView
  skillId: string
}) {
  const { data, error, reload } = useRead(['plugin-skill', id, revision, skillId], () =>
    getPluginSkillContent(id, skillId),
  )
  if (data) return <MarkdownContent text={data.content.replace(FRONT_MATTER, '')} />
  if (error) {
    return (
      <Alert
        tone="danger"
        title={error}
        action={
          <Button size="sm" onClick={reload}>
            {t('common.retry')}
          </Button>
        }
      />
    )
  }
  return (
    <p className="installed-line installed-note">
      <Spinner size={14} />
      {t('plugins.loadingSkill')}
    </p>
  )
}
