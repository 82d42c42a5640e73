import { useRef, useState, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { SidebarPageHeader } from '../../shell/frame/sidebar-page.tsx'
import { PlusIcon, SparklesIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { SearchInput } from '../../ui/kit/fields.tsx'
import { Tabs } from '../../ui/kit/tabs.tsx'
import { PopoverMenu } from '../../ui/overlays/menu.tsx'
import { AddSkillDialog } from '../../widgets/skills/add-skill-dialog.tsx'
import { PluginTryPopover } from '../plugins/installed/try-popover.tsx'
import { PluginsErrorState, PluginsLoadingRow } from '../plugins/page-states.tsx'
import type { MarketItem } from './discover/market.ts'
import { SkillDiscover } from './discover/skill-discover.tsx'
import { InstalledSkills, skillsBeside } from './installed/installed-skills.tsx'
import { MoveSkillDialog, RemoveSkillDialog, RemoveSkillsDialog } from './installed/skill-dialogs.tsx'
import { useSkillsPage, type SkillsPageState, type SkillsPageProps } from './use-skills-page.ts'
import '../../widgets/skills/texts.ts'
import './texts.ts'

/** The Skills of the person's agents, and the market that offers more. */
export function SkillsPage(props: SkillsPageProps) {
  const page = useSkillsPage(props)
  const { tab, market, dialog, projects = [], skills = [] } = page
  const [opened, setOpened] = useState<MarketItem>()
  const toolbar = useRef<HTMLDivElement>(null)
  const [choosesProject, setChoosesProject] = useState(false)
  const makeWithAi = () => setChoosesProject(true)
  const otherWays = <AddSkillButtons page={page} onMakeWithAi={makeWithAi} />

  const onRemoved = async () => {
    page.closeDialog()
    await page.reload()
    if (page.routed) page.openIfStillHere()
  }

  return (
    <div className="plugins-page page-wide">
      <SidebarPageHeader
        title={t('skills.title')}
        lead={
          tab && (
            <Tabs
              variant="pills"
              label={t('skills.title')}
              value={tab}
              tabs={[
                { value: 'discover', label: t('skills.discoverTab') },
                {
                  value: 'installed',
                  label: t('skills.installedTab'),
                  attention: page.updates.length > 0 ? t('skills.updatesAvailable') : undefined,
                },
              ]}
              onChange={(next) => {
                setOpened(undefined)
                page.changeTab(next)
              }}
            />
          )
        }
        actions={
          <div ref={toolbar} className="plugins-actions">
            <SearchInput
              label={t('skills.search')}
              placeholder={t('skills.search')}
              value={page.search}
              onChange={page.setSearch}
            />
            <PopoverMenu
              placement="bottom-end"
              items={[
                { label: t('skills.makeWithAi'), icon: <SparklesIcon />, onSelect: makeWithAi },
                'separator',
                {
                  label: t('skills.addFromGitHub'),
                  onSelect: () => page.openDialog({ kind: 'add', from: 'github' }),
                },
                {
                  label: t('skills.addFromComputer'),
                  onSelect: () => page.openDialog({ kind: 'add', from: 'local' }),
                },
              ]}
              trigger={(trigger) => (
                <Button {...trigger} variant="primary" icon={<PlusIcon />} disabled={page.status !== 'ready'}>
                  {t('skills.add')}
                </Button>
              )}
            />
          </div>
        }
      />
      {choosesProject && (
        <PluginTryPopover
          displayName=""
          label={t('skills.makeWithAi')}
          hint={t('skills.makeWithAiHint')}
          suits={() => true}
          emptyLabel={t('skills.noProjects')}
          target={{ skillRequest: 'conversation' }}
          prompt=""
          anchor={toolbar}
          onTry={props.onTryPlugin}
          onClose={() => setChoosesProject(false)}
        />
      )}
      {!tab && <PluginsLoadingRow label={t('skills.loading')} />}
      {tab && (
        <div className="plugins-panel" role="tabpanel" aria-label={t(`skills.${tab}Tab`)}>
          {tab === 'discover' ? (
            <SkillDiscover
              listing={market.data}
              error={market.error}
              installed={new Set(skills.map(({ name }) => name))}
              projects={projects}
              query={page.query}
              opened={opened}
              onOpen={setOpened}
              onRetry={market.reload}
              onInstalled={async (name, target) => {
                await page.reload()
                setOpened(undefined)
                page.openIfStillHere({ ...target, name })
              }}
              otherWays={otherWays}
            />
          ) : (
            <InstalledTab page={page} otherWays={otherWays} />
          )}
        </div>
      )}
      {page.question}
      {dialog?.kind === 'add' && (
        <AddSkillDialog
          kind={dialog.from}
          projects={projects}
          onClose={page.closeDialog}
          onInstalled={async (installed, target) => {
            page.closeDialog()
            await page.reload()
            if (installed.length === 1) page.openIfStillHere({ ...target, name: installed[0]!.name })
          }}
        />
      )}
      {dialog?.kind === 'move' && (
        <MoveSkillDialog
          skill={dialog.skill}
          projects={projects}
          onClose={page.closeDialog}
          onMoved={(target) => page.onMoved(dialog.skill.name, target)}
        />
      )}
      {dialog?.kind === 'remove' && (
        <RemoveSkillDialog
          skill={dialog.skill}
          project={projects.find(({ id }) => id === dialog.skill.project)}
          onClose={page.closeDialog}
          onRemoved={onRemoved}
        />
      )}
      {dialog?.kind === 'remove-several' && (
        <RemoveSkillsDialog
          skill={dialog.skill}
          skills={skillsBeside(page, dialog.skill)}
          project={projects.find(({ id }) => id === dialog.skill.project)}
          onClose={page.closeDialog}
          onRemoved={onRemoved}
        />
      )}
    </div>
  )
}

function InstalledTab({ page, otherWays }: { page: SkillsPageState; otherWays: ReactNode }) {
  switch (page.status) {
    case 'loading':
      return <PluginsLoadingRow label={t('skills.loading')} />
    case 'error':
      return <PluginsErrorState error={page.error!} onRetry={page.reload} />
    case 'ready':
      return <InstalledSkills page={page} otherWays={otherWays} />
  }
}

function AddSkillButtons({ page, onMakeWithAi }: { page: SkillsPageState; onMakeWithAi: () => void }) {
  return (
    <>
      <Button icon={<SparklesIcon size="sm" />} onClick={onMakeWithAi}>
        {t('skills.makeWithAi')}
      </Button>
      <Button onClick={() => page.openDialog({ kind: 'add', from: 'github' })}>
        {t('skills.addFromGitHub')}
      </Button>
      <Button onClick={() => page.openDialog({ kind: 'add', from: 'local' })}>
        {t('skills.addFromComputer')}
      </Button>
    </>
  )
}
