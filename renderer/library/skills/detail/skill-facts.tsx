/*
 * Lists the facts about an installed Skill and turns its source into words and, for GitHub, a
 * link. Facts that the Skill lacks are left out, except that a missing project reads as use in
 * every project. The label of a source is a function of its own and is exported, so the same
 * wording can be used without the link.
 */
import type { InstalledSkill, SkillSource } from '#shared/skills/api.ts'
import { t } from '../../../i18n/translate.ts'
import { formatFileSize } from '../../../widgets/media/assets/asset.ts'
import { PluginFact, PluginSection } from '../../plugins/catalog/page-parts.tsx'
import { appliesToLabels, formatDay } from '../../plugins/catalog/plugin-facts.ts'
import { ExternalLink } from '../../plugins/installed/external-link.tsx'
import { GITHUB_ADDRESS } from '../../plugins/installed/update-rules.ts'
import '../../../widgets/skills/texts.ts'
import '../../plugins/catalog/texts.ts'
import '../texts.ts'

interface SkillInformationProps {
  skill: InstalledSkill
  /** The project whose own Skill it is. */
  project?: { name: string }
}

/** Where an installed Skill is used, and where it came from. */
export function SkillInformation({ skill, project }: SkillInformationProps) {
  const { name, projectTypes, source, installedAt, size, scripts } = skill
  return (
    <div className="installed-information">
      <PluginSection title={t('pluginCatalog.information')}>
        <dl>
          <PluginFact term={t('skills.usedIn')}>{project?.name ?? t('skills.everyProject')}</PluginFact>
          {projectTypes && (
            <PluginFact term={t('skills.worksWith')}>{appliesToLabels(projectTypes).join(' · ')}</PluginFact>
          )}
          <PluginFact term={t('skills.call')}>
            <code>${name}</code>
          </PluginFact>
          {source && (
            <PluginFact term={t('skills.source')}>
              <SourceText source={source} />
            </PluginFact>
          )}
          {installedAt && <PluginFact term={t('skills.installed')}>{formatDay(installedAt)}</PluginFact>}
          <PluginFact term={t('skills.size')}>{formatFileSize(size)}</PluginFact>
          {scripts && <PluginFact term={t('skills.scripts')}>{t('skills.scriptsHint')}</PluginFact>}
        </dl>
      </PluginSection>
    </div>
  )
}

function SourceText({ source }: { source: SkillSource }) {
  // Serves as the visible text in either case. For sources without a link it is also the tooltip.
  const label = skillSourceLabel(source)
  if (source.type !== 'github') return <span title={label}>{label}</span>
  const { repository, commit, path } = source
  // Segments are encoded one by one so that the slashes between them survive: `tools/my skill`
  // becomes `tools/my%20skill`. The commit pins the link to the version that was installed.
  const folder = path && `/tree/${commit}/${path.split('/').map(encodeURIComponent).join('/')}`
  // Without a path there is no folder part, and the link leads to the repository itself.
  const page = GITHUB_ADDRESS + repository + (folder ?? '')
  return <ExternalLink href={page}>{label}</ExternalLink>
}

/**
 * Has a case for each source type and no default. A new type needs its own case here, or the
 * function would end without the string it promises.
 */
export function skillSourceLabel(source: SkillSource): string {
  switch (source.type) {
    case 'github':
      return `GitHub · ${source.repository}`
    case 'directory':
      // Shows the last part of the path that is not empty, split at either kind of slash.
      // `C:\skills\draw\` gives `draw` despite the slash at its end. A path made of slashes alone
      // has no such part and is shown whole.
      return t('skills.sourceFolder', {
        name: source.path.split(/[/\\]/).findLast(Boolean) ?? source.path,
      })
    case 'archive':
      return source.name ? t('skills.sourceZipNamed', { name: source.name }) : t('skills.sourceZip')
    case 'market':
      return source.host ?? t('skills.sourceMarket')
  }
}
