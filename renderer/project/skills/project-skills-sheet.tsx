import { useState, type ReactNode } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { appWidePluginSuits } from '#shared/projects/project-runtime.ts'
import type { InstalledSkill } from '#shared/skills/api.ts'
import { listProjects } from '../../client/requests/projects.ts'
import { listProjectSkills, setProjectSkill } from '../../client/requests/skills.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { skillRoute, skillsTabRoute } from '../../navigation/hash-routes.ts'
import { ChevronRightIcon, PlusIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { Switch } from '../../ui/kit/choices.tsx'
import { Alert, EmptyState } from '../../ui/kit/messages.tsx'
import { Skeleton } from '../../ui/kit/waiting.tsx'
import { Sheet } from '../../ui/overlays/dialog.tsx'
import { PopoverMenu } from '../../ui/overlays/menu.tsx'
import { humanizeId } from '../../widgets/composer/mentions/humanize-id.ts'
import { AddSkillDialog, type AddSkillKind } from '../../widgets/skills/add-skill-dialog.tsx'
import { SkillIcon } from '../../widgets/skills/skill-icon.tsx'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { isBusy } from '../window/window-values.ts'
import '../plugins/project-plugins-sheet.css'
import './project-skills-sheet.css'
import '../../widgets/skills/texts.ts'
import './texts.ts'

interface ProjectSkillsSheetProps {
  project: ProjectRecord
  onClose: () => void
}

/** The Skills that a project's agents have: its own, and those for every project, which it can turn off. */
export function ProjectSkillsSheet({ project, onClose }: ProjectSkillsSheetProps) {
  const projectId = project.id
  const projectWindow = useProjectWindow()
  const isAgentBusy = useWindowState(isBusy)
  const listing = useRead(['project-skills', projectId], () => listProjectSkills(projectId))
  const projects = useRead(['skill-projects'], () => listProjects())
  const action = useAction()
  const [adding, setAdding] = useState<AddSkillKind>()
  const { global = [], project: own = [] } = listing.data ?? {}
  const error = action.error ?? listing.error

  const turn = (name: string, on: boolean) =>
    void action.run(async () => {
      listing.set(await setProjectSkill(projectId, name, on))
      projectWindow.raisePluginsRevision()
    })
  const leaveFor = (hash: string) => {
    onClose()
    location.hash = hash
  }
  return (
    <Sheet
      open
      onClose={onClose}
      title={t('projectSkills.title')}
      footer={
        <>
          <Button onClick={() => leaveFor(skillsTabRoute('installed'))}>
            {t('projectSkills.manageAll')}
          </Button>
          <PopoverMenu
            placement="top-end"
            items={[
              { label: t('skills.addFromGitHub'), onSelect: () => setAdding('github') },
              { label: t('skills.addFromComputer'), onSelect: () => setAdding('local') },
            ]}
            trigger={(trigger) => (
              <Button {...trigger} variant="primary" icon={<PlusIcon size="sm" />} disabled={isAgentBusy}>
                {t('projectSkills.add')}
              </Button>
            )}
          />
        </>
      }
    >
      {error && <Alert tone="danger" title={error} />}
      {isAgentBusy && <Alert title={t('projectSkills.busy')} />}
      {!listing.data && !error && <Skeleton height={120} />}
      {listing.data && own.length + global.length === 0 && (
        <EmptyState fill title={t('projectSkills.none')} description={t('projectSkills.noneHint')} />
      )}
      {own.length > 0 && (
        <section className="project-plugins" aria-label={t('projectSkills.own')}>
          <h3>{t('projectSkills.own')}</h3>
          {own.map((skill) => (
            <SkillRow key={skill.name} skill={skill}>
              <IconButton
                size="sm"
                label={t('projectSkills.viewName', { name: humanizeId(skill.name) })}
                onClick={() =>
                  leaveFor(skillRoute({ scope: 'project', name: skill.name, project: projectId }))
                }
              >
                <ChevronRightIcon size="sm" />
              </IconButton>
            </SkillRow>
          ))}
        </section>
      )}
      {global.length > 0 && (
        <section className="project-plugins" aria-label={t('skills.everyProject')}>
          <h3>{t('skills.everyProject')}</h3>
          {global.map((skill) => (
            <SkillRow key={skill.name} skill={skill}>
              {appWidePluginSuits(skill.projectTypes, project) ? (
                <Switch
                  size="sm"
                  label={humanizeId(skill.name)}
                  checked={skill.on !== false}
                  disabled={isAgentBusy || action.busy}
                  onChange={(on) => turn(skill.name, on)}
                />
              ) : (
                <span className="project-plugin-state">{t('projectSkills.unsuited')}</span>
              )}
            </SkillRow>
          ))}
        </section>
      )}
      {adding && (
        <AddSkillDialog
          kind={adding}
          projects={projects.data ?? []}
          project={projectId}
          onClose={() => setAdding(undefined)}
          onInstalled={() => {
            setAdding(undefined)
            projectWindow.raisePluginsRevision()
            void listing.reload()
          }}
        />
      )}
    </Sheet>
  )
}

function SkillRow({
  skill: { name, description },
  children,
}: {
  skill: InstalledSkill
  children: ReactNode
}) {
  return (
    <div className="project-plugin">
      <SkillIcon />
      <div className="project-plugin-text">
        <strong>{humanizeId(name)}</strong>
        <small className="project-skill-description" title={description}>
          {description || t('skills.noDescription')}
        </small>
      </div>
      {children}
    </div>
  )
}
