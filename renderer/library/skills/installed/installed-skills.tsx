/*
 * Shows the installed Skills as a list beside one Skill's page, or as two halves that take turns
 * when the space is narrow. The lists, the query and the routed Skill come from the page state;
 * they are filtered and grouped on each render, and both halves draw from the result. The shown
 * Skill follows from the route, so opening one and going back both run through onOpenSkill and not
 * through local state. The menu of the shown Skill hands its work back to the page state, for the
 * most part by opening a dialog.
 */
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { t } from '../../../i18n/translate.ts'
import { useElementSize } from '../../../ui/behavior/use-element-size.ts'
import {
  ArrowLeftIcon,
  FolderOpenIcon,
  SearchIcon,
  SkillIcon,
  TrashIcon,
} from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Alert, EmptyState } from '../../../ui/kit/messages.tsx'
import type { MenuItem } from '../../../ui/overlays/menu.tsx'
import { SkillDetailPage } from '../detail/skill-detail-page.tsx'
import { SkillCoverIcon } from '../discover/market-cover.tsx'
import type { SkillsPageState } from '../use-skills-page.ts'
import {
  inventoryGroups,
  isSameSkill,
  matchesSkill,
  pluginsWithSkills,
  type LibrarySkill,
} from './inventory.ts'
import { SkillInventory } from './skill-inventory.tsx'
import { SkillUpdateButton } from './update-button.tsx'
import '../../plugins/installed/installed-lists.css'
import '../texts.ts'

/** Below this width the list and the Skill's page take turns. */
const COMPACT_WIDTH = 660

/** The Installed tab: the inventory beside one Skill's page. */
export function InstalledSkills({ page, otherWays }: { page: SkillsPageState; otherWays: ReactNode }) {
  const { skills = [], projects = [], plugins = [], query, routed, onOpenSkill } = page
  const collections = page.market.data?.collections ?? []
  const groups = inventoryGroups(
    skills.filter((skill) => matchesSkill(skill, query)),
    projects,
    collections,
  )
  const shownPlugins = pluginsWithSkills(plugins, query)
  // Without groups the fallback array leaves this undefined, and then nothing is selected unless
  // the route names a Skill.
  const [first] = groups[0]?.entries ?? []
  // A routed Skill is looked up in the unfiltered list, so its page stays when the query hides its
  // row. If it isn't found the result is undefined and not the first entry, which leads to the
  // "not found" state below. Without a route the first visible entry is used; for a collection
  // that is its first member.
  const selected = routed
    ? skills.find((skill) => isSameSkill(skill, routed))
    : first && ('skills' in first ? first.skills[0] : first)

  // State and not a ref: setting it renders again, which hands the mounted element to the size
  // hook and the focus hook.
  const [root, setRoot] = useState<HTMLElement | null>(null)
  const width = useElementSize(root, 'clientWidth')
  // A width of 0 counts as not measured yet and gives the wide form. 659 is compact, 660 is not.
  const isCompact = width > 0 && width < COMPACT_WIDTH
  // Has to stay above the early return below, since React needs the same hooks in the same order
  // on every render.
  useFocusAcrossPanes(root, isCompact, routed !== undefined)

  if (groups.length === 0 && shownPlugins.length === 0) {
    // The query tells "nothing matches" from "nothing installed"; the other ways to get Skills are
    // offered in the second case.
    return query ? (
      <EmptyState fill icon={<SearchIcon size="lg" />} title={t('skills.noMatch')} />
    ) : (
      <EmptyState
        fill
        icon={<SkillIcon size="lg" />}
        title={t('skills.none')}
        description={t('skills.noneHint')}
        action={otherWays}
      />
    )
  }
  // Undefined for a Skill without a collection and for one whose collection the market data
  // doesn't list.
  const coverOf = ({ collection }: LibrarySkill) => collections.find(({ id }) => id === collection)?.cover
  return (
    <div ref={setRoot} className={classes('installed-split', isCompact && 'is-compact')}>
      <nav
        className="installed-list"
        aria-label={t('skills.installedTab')}
        hidden={isCompact && routed !== undefined}
      >
        {isCompact && page.error && <Alert tone="danger" title={page.error} />}
        <SkillInventory
          page={page}
          groups={groups}
          plugins={shownPlugins}
          selected={isCompact ? undefined : selected}
          coverOf={coverOf}
        />
      </nav>
      <section
        className="installed-detail"
        aria-label={t('skills.detailPane')}
        hidden={isCompact && routed === undefined}
      >
        {isCompact && (
          <Button
            variant="ghost"
            className="installed-back"
            icon={<ArrowLeftIcon size="sm" />}
            onClick={() => onOpenSkill()}
          >
            {t('skills.installedTab')}
          </Button>
        )}
        {selected && (!isCompact || routed) && (
          <SkillDetailPage
            key={JSON.stringify([selected.scope, selected.project, selected.name])}
            skill={selected}
            project={projects.find(({ id }) => id === selected.project)}
            logo={coverOf(selected) && <SkillCoverIcon cover={coverOf(selected)} large />}
            error={page.error}
            actions={skillActions(page, selected)}
            update={page.updateOf(selected) && <SkillUpdateButton page={page} skill={selected} />}
            onTryPlugin={page.onTryPlugin}
          />
        )}
        {routed && !selected && (
          <EmptyState
            fill
            title={t('skills.notFound')}
            action={<Button onClick={() => onOpenSkill()}>{t('skills.installedTab')}</Button>}
          />
        )}
      </section>
    </div>
  )
}

function skillActions(page: SkillsPageState, skill: LibrarySkill): MenuItem[] {
  // Held in a constant so that the check below also narrows its type inside the click handler.
  const { reveal } = page
  const move: MenuItem =
    skill.scope === 'global'
      ? { label: t('skills.moveToProject'), onSelect: () => page.openDialog({ kind: 'move', skill }) }
      : {
          label: t('skills.moveToEveryProject'),
          disabled: page.busy,
          // Starts at once, without a dialog in between, so the entry is disabled while the page
          // is busy.
          onSelect: () => page.moveToEveryProject(skill),
        }
  return [
    move,
    ...(reveal
      ? [{ label: t('skills.showInFolder'), icon: <FolderOpenIcon />, onSelect: () => reveal(skill) }]
      : []),
    'separator',
    {
      label: t('skills.remove'),
      icon: <TrashIcon />,
      danger: true,
      onSelect: () => page.openDialog({ kind: 'remove', skill }),
    },
    ...(skillsBeside(page, skill).length > 1
      ? [
          {
            label: t('skills.removeSeveral'),
            icon: <TrashIcon />,
            danger: true,
            // Offered from two Skills in the same place, this one counted; with a single one it
            // would do no more than the entry above.
            onSelect: () => page.openDialog({ kind: 'remove-several', skill }),
          },
        ]
      : []),
  ]
}

/** All Skills of the same place, this one included. */
export function skillsBeside({ skills = [] }: SkillsPageState, { scope, project }: LibrarySkill) {
  // Skills for every project carry no project, so undefined equals undefined and they match one
  // another.
  return skills.filter((each) => each.scope === scope && each.project === project)
}

/** In the compact form, the control that had the focus disappears with its half. */
function useFocusAcrossPanes(root: HTMLElement | null, isCompact: boolean, isOpen: boolean) {
  // Starts with the current value, so the first run of the effect doesn't count as a turn.
  const wasOpen = useRef(isOpen)
  const lastRow = useRef<HTMLElement>(null)
  useEffect(() => {
    const remember = ({ target }: FocusEvent) => {
      // Focus on anything inside a row resolves to the row's main button. Focus elsewhere, such as
      // on the back button, keeps the row remembered before.
      lastRow.current = (target as HTMLElement).closest<HTMLElement>('.installed-row-main') ?? lastRow.current
    }
    // focusin bubbles, unlike focus, so one listener on the root covers all rows.
    root?.addEventListener('focusin', remember)
    return () => root?.removeEventListener('focusin', remember)
  }, [root])
  useEffect(() => {
    const hasTurned = wasOpen.current !== isOpen
    // Recorded before the return below. Otherwise a Skill opened in the wide form would still
    // count as a turn once the window becomes narrow, and would move the focus then.
    wasOpen.current = isOpen
    if (!isCompact || !hasTurned) return
    // Opening goes to the back button, going back goes to the row that was used last. If there is
    // none, the focus stays where it is.
    const target = isOpen ? root?.querySelector<HTMLElement>('.installed-back') : lastRow.current
    // Keeps the browser from scrolling the half to the focused control.
    target?.focus({ preventScroll: true })
  }, [root, isCompact, isOpen])
}
