import { useEffect, useState } from 'react'
import type { SkillMarketListing, SkillTarget, SkillUpdate } from '#shared/skills/api.ts'
import { ApiError } from '../../client/api-error.ts'
import { waitForService } from '../../client/api-request.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { listInstalledPlugins } from '../../client/requests/plugin-store.ts'
import { listProjects } from '../../client/requests/projects.ts'
import {
  getSkillMarket,
  listSkillLibrary,
  listSkillUpdates,
  moveSkill,
  updateMarketSkill,
  type SkillReference,
} from '../../client/requests/skills.ts'
import { useAction } from '../../client/use-action.ts'
import { onFocus, useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import type { SkillsTab, SkillAddress } from '../../navigation/hash-routes.ts'
import type { OnTryPlugin } from '../../navigation/initial-prompts.ts'
import { useConfirm } from '../../ui/overlays/use-confirm.tsx'
import { humanizeId } from '../../widgets/composer/mentions/humanize-id.ts'
import type { AddSkillKind } from '../../widgets/skills/add-skill-dialog.tsx'
import { isSameSkill, librarySkills, type LibrarySkill } from './installed/inventory.ts'
import './texts.ts'

export type SkillsPageState = ReturnType<typeof useSkillsPage>

/** What the open dialog is about. */
export type SkillsDialog =
  | { kind: 'add'; from: AddSkillKind }
  | { kind: 'move' | 'remove' | 'remove-several'; skill: LibrarySkill }

export interface SkillsPageProps {
  skill?: SkillAddress
  tab?: SkillsTab
  onOpenSkill: (skill?: SkillAddress) => void
  onTabChange: (tab: SkillsTab) => void
  onOpenPlugin: (pluginId: string) => void
  onTryPlugin: OnTryPlugin
}

/** What both tabs share: the service's lists, the person's place, and the changes to installed Skills. */
export function useSkillsPage(props: SkillsPageProps) {
  const { skill: routed, onTryPlugin, onOpenPlugin } = props
  const library = useRead(['skill-library'], readLibrary, {
    reloadOn: onFocus, // an agent or another program may have written one
  })
  const market = useRead(['skill-market'], () => waitForService().then(getSkillMarket))
  const updates = useRead(['skill-updates'], () => waitForService().then(listSkillUpdates))
  const [tab, changeTab] = useTab(props, market.data, market.error)
  const [search, setSearch] = useState('')
  const [dialog, setDialog] = useState<SkillsDialog>()
  const action = useAction()
  const [confirm, question] = useConfirm()

  const onOpenSkill = (skill?: SkillReference) => {
    action.clearError() // it was about the last Skill
    props.onOpenSkill(skill)
  }
  const reload = async () => {
    void updates.reload() // may wait for a silent market, which must not hold up the page
    await library.reload()
  }
  /** For the end of a request, by when the person may have gone to another page. */
  const openIfStillHere = (skill?: SkillReference) => {
    if (location.hash.startsWith('#/skills')) onOpenSkill(skill)
  }

  async function update(entry: SkillUpdate): Promise<void> {
    const name = humanizeId(entry.name)
    const agreed =
      !entry.modified ||
      (await confirm({
        title: t('skills.updateTitle', { name }),
        description: t('skills.updateChanged'),
        confirmLabel: t('skills.update'),
      }))
    if (!agreed) return
    let changedMeanwhile = false
    await action.run(async () => {
      try {
        await updateMarketSkill(entry, entry.modified)
      } catch (failure) {
        if (!(failure instanceof ApiError && failure.code === 'skill-changed')) throw failure
        changedMeanwhile = true
        return
      }
      await reload()
    }, updateKey(entry))
    if (changedMeanwhile) await update({ ...entry, modified: true })
  }

  const bridge = desktopBridge()
  return {
    ...library.data,
    status: library.data ? ('ready' as const) : library.error ? ('error' as const) : ('loading' as const),
    /** Why the last read of the library, or else the last change, failed. */
    error: library.error ?? action.error,
    market,
    updates: updates.data ?? [],
    reload,
    tab,
    changeTab,
    search,
    setSearch,
    /** The search text as it is matched. */
    query: search.trim().toLowerCase(),
    routed,
    onOpenSkill,
    onOpenPlugin,
    onTryPlugin,
    openIfStillHere,
    dialog,
    openDialog: setDialog,
    closeDialog: () => setDialog(undefined),
    question,
    busy: action.busy,
    update,
    updateOf: (skill: LibrarySkill) => updates.data?.find((entry) => isSameSkill(entry, skill)),
    isUpdating: (entry: SkillUpdate) => action.running === updateKey(entry),
    /** After a Skill has left its place. */
    onMoved: async (name: string, target: SkillTarget) => {
      setDialog(undefined)
      await reload()
      if (routed) openIfStillHere({ ...target, name })
    },
    moveToEveryProject: ({ scope, name, project = '' }: LibrarySkill) =>
      void action.run(async () => {
        await moveSkill({ scope, name }, project)
        await reload()
        if (routed) openIfStillHere({ scope: 'global', name })
      }),
    /** `undefined` in a browser. */
    reveal:
      bridge?.revealSkill &&
      (({ scope, name, project }: LibrarySkill) =>
        void action.run(() => bridge.revealSkill!(scope, name, project))),
  }
}

async function readLibrary() {
  await waitForService()
  const [skills, projects, plugins] = await Promise.all([
    listSkillLibrary(),
    listProjects(),
    listInstalledPlugins(),
  ])
  return { skills: librarySkills(skills), projects, plugins }
}

function updateKey({ scope, project, name }: SkillReference) {
  return JSON.stringify([scope, project, name])
}

/** How long the page waits for the market, to begin with it. */
const MARKET_PATIENCE = 1000

/** `undefined` until it is known whether the market has anything to discover, or the market is slow to say. */
function useTab(
  { skill, tab, onTabChange }: SkillsPageProps,
  market: SkillMarketListing | undefined,
  marketError: string | undefined,
) {
  const routed = skill ? 'installed' : tab
  const [chosen, setChosen] = useState(routed)
  // The address of the whole library names no tab, so the last one must outlast it.
  if (routed && routed !== chosen) setChosen(routed)
  const hasMarket = market?.status === 'ok' && market.skills.length > 0
  const initial: SkillsTab | undefined =
    market || marketError ? (hasMarket ? 'discover' : 'installed') : undefined
  const change = (next: SkillsTab) => {
    setChosen(next)
    onTabChange(next)
  }
  const current = routed ?? chosen ?? initial
  const isWaiting = current === undefined
  useEffect(() => {
    if (!isWaiting) return
    const timer = setTimeout(() => setChosen('installed'), MARKET_PATIENCE)
    return () => clearTimeout(timer)
  }, [isWaiting])
  return [current, change] as const
}
