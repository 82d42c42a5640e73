/*
 * Draws the list of installed Skills: a section for each group, with single Skills and foldable
 * collections in it, and at the end one foldable section for the Skills from plugins. What is open
 * is kept in one record in the top component; the foldable parts just receive their state and a
 * callback. The selection isn't kept here at all: a click on a row goes to the page state, and the
 * selected Skill comes back as a prop. Rows inside and outside a collection are the same
 * component, told apart by a flag.
 */
import { useId, useState, type ReactNode } from 'react'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { t } from '../../../i18n/translate.ts'
import { ChevronDownIcon, ChevronRightIcon } from '../../../ui/icons/icon-set.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Badge } from '../../../ui/kit/marks.tsx'
import { humanizeId } from '../../../widgets/composer/mentions/humanize-id.ts'
import { PluginRowIcon } from '../../../widgets/plugins/plugin-icon.tsx'
import { SkillIcon } from '../../../widgets/skills/skill-icon.tsx'
import { SkillCoverIcon } from '../discover/market-cover.tsx'
import type { SkillsPageState } from '../use-skills-page.ts'
import { isSameSkill, type InstalledCollection, type InventoryGroup, type LibrarySkill } from './inventory.ts'
import { SkillUpdateButton } from './update-button.tsx'
import './skill-inventory.css'
import '../../../widgets/skills/texts.ts'
import '../texts.ts'

interface SkillInventoryProps {
  page: SkillsPageState
  groups: readonly InventoryGroup[]
  plugins: readonly InstalledPluginView[]
  /** The Skill that is shown beside the list. */
  selected: LibrarySkill | undefined
  /** The market's picture of the collection that a Skill came with. */
  coverOf: (skill: LibrarySkill) => string | undefined
}

/** Everything installed: for every project, in each project, and from plugins. */
export function SkillInventory({ page, groups, plugins, selected, coverOf }: SkillInventoryProps) {
  // What the person opened or closed. Otherwise a search opens everything.
  const [toggled, setToggled] = useState<Readonly<Record<string, boolean>>>({})
  // A stored false must win over the search, hence ?? and not ||. With nothing stored, a
  // collection is closed for an empty query and open for "pdf"; once the person has closed it, it
  // stays closed in both cases.
  const isOpen = (key: string) => toggled[key] ?? page.query !== ''
  // Stores the opposite of what is seen, not of what is stored. The first click on a collection
  // that a search has opened therefore closes it.
  const toggle = (key: string) => setToggled({ ...toggled, [key]: !isOpen(key) })
  // Counts Skills and not plugins: two plugins with 3 and 1 Skills give 4.
  const pluginSkills = plugins.reduce((sum, { skills }) => sum + skills.length, 0)

  // The name serves as the key, so it has to be unique among the rows of one list. The selection
  // compares scope and project as well, so a Skill of the same name in another project isn't
  // marked along with it.
  const row = (skill: LibrarySkill, inCollection = false) => (
    <SkillRow
      key={skill.name}
      page={page}
      skill={skill}
      cover={coverOf(skill)}
      selected={selected !== undefined && isSameSkill(skill, selected)}
      inCollection={inCollection}
    />
  )
  return (
    <>
      {groups.map(({ project, entries }) => (
        <SkillGroup key={project?.id ?? ''} title={project?.name ?? t('skills.everyProject')}>
          {entries.map((entry) => {
            // The skills field is what tells a collection from a single Skill.
            if (!('skills' in entry)) return row(entry)
            // The project is part of the key because the same collection can be in several places:
            // "/docs" for every project, "p1/docs" in project p1. The slash also keeps these keys
            // apart from 'plugins', which the section below uses.
            const key = `${project?.id ?? ''}/${entry.collection}`
            const holdsSelected =
              selected !== undefined && entry.skills.some((skill) => isSameSkill(skill, selected))
            // The members share one collection and therefore one cover, so the first can stand for
            // all of them.
            return (
              <CollectionGroup
                key={key}
                group={entry}
                cover={coverOf(entry.skills[0]!)}
                open={isOpen(key)}
                holdsSelected={holdsSelected}
                onToggle={() => toggle(key)}
              >
                {entry.skills.map((skill) => row(skill, true))}
              </CollectionGroup>
            )
          })}
        </SkillGroup>
      ))}
      {plugins.length > 0 && (
        <PluginSkills count={pluginSkills} open={isOpen('plugins')} onToggle={() => toggle('plugins')}>
          {plugins.map((plugin) => (
            <PluginSkillRow key={plugin.id} plugin={plugin} onOpen={() => page.onOpenPlugin(plugin.id)} />
          ))}
        </PluginSkills>
      )}
    </>
  )
}

/**
 * The title is both the visible heading and the accessible name of the section.
 */
function SkillGroup({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title}>
      <header>
        <span title={title}>{title}</span>
      </header>
      <ul>{children}</ul>
    </section>
  )
}

interface CollectionGroupProps {
  group: InstalledCollection
  cover: string | undefined
  open: boolean
  /**
   * Marks the header while the collection is closed, since the selected row itself can't be seen
   * then.
   */
  holdsSelected: boolean
  onToggle: () => void
  /** Its rows. */
  children: ReactNode
}

/**
 * A closed collection doesn't hide its rows but leaves them out of the page.
 */
function CollectionGroup({ group, cover, open, holdsSelected, onToggle, children }: CollectionGroupProps) {
  const { title, skills } = group
  // Unique for each instance, as several collections can be on the page. The button refers to it
  // just while open, because the list with this id doesn't exist otherwise.
  const listId = useId()
  // The hidden comma separates the title from the count when a screen reader reads the button as
  // one text.
  return (
    <li>
      <div className={classes('installed-row', !open && holdsSelected && 'is-holding')}>
        <button
          type="button"
          className="installed-row-main"
          aria-expanded={open}
          aria-controls={open ? listId : undefined}
          onClick={onToggle}
        >
          <SkillCoverIcon cover={cover} />
          <span className="installed-row-text">
            <strong title={title}>
              {title}
              <span className="visually-hidden">, </span>
            </strong>
            <small>{t('skills.count', { count: skills.length })}</small>
          </span>
          {open ? <ChevronDownIcon size="sm" /> : <ChevronRightIcon size="sm" />}
        </button>
      </div>
      {open && (
        <ul id={listId} className="skill-collection">
          {children}
        </ul>
      )}
    </li>
  )
}

interface SkillRowProps {
  page: SkillsPageState
  skill: LibrarySkill
  cover: string | undefined
  selected: boolean
  /**
   * Drops the icon and the description, and lets the Skill that is named like its collection be
   * marked as the lead.
   */
  inCollection: boolean
}

function SkillRow({ page, skill, cover, selected, inCollection }: SkillRowProps) {
  // The "off" badge needs an explicit false; a Skill whose state is undefined gets none.
  const { scope, name, project, description, collection, on } = skill
  const displayName = humanizeId(name)
  // The update button stands beside the row's button and not inside it, since HTML doesn't allow a
  // button within another.
  return (
    <li className="installed-row">
      <button
        type="button"
        className="installed-row-main"
        aria-current={selected || undefined}
        onClick={() => page.onOpenSkill({ scope, name, project })}
      >
        {!inCollection && (cover ? <SkillCoverIcon cover={cover} /> : <SkillIcon />)}
        <span className="installed-row-text">
          <span className="installed-row-name">
            <strong title={displayName}>{displayName}</strong>
            {inCollection && name === collection && <small>{t('skillDiscover.lead')}</small>}
            {on === false && <Badge tone="outline">{t('skills.off')}</Badge>}
          </span>
          {!inCollection && <small>{description || t('skills.noDescription')}</small>}
        </span>
      </button>
      <SkillUpdateButton page={page} skill={skill} small />
    </li>
  )
}

interface PluginSkillsProps {
  /**
   * The number of Skills in all the listed plugins, not the number of rows.
   */
  count: number
  open: boolean
  onToggle: () => void
  children: ReactNode
}

/**
 * Folds like a collection, but its toggle is the heading of a whole section, and the hint appears
 * with the rows when it opens.
 */
function PluginSkills({ count, open, onToggle, children }: PluginSkillsProps) {
  const listId = useId()
  return (
    <section aria-label={t('skills.fromPlugins')}>
      <button
        type="button"
        className="skill-plugins-toggle"
        aria-expanded={open}
        aria-controls={open ? listId : undefined}
        onClick={onToggle}
      >
        {open ? <ChevronDownIcon size="sm" /> : <ChevronRightIcon size="sm" />}
        {t('skills.fromPlugins')}
        <span>{count}</span>
      </button>
      {open && (
        <div id={listId}>
          <p className="skill-plugins-hint">{t('skills.fromPluginsHint')}</p>
          <ul>{children}</ul>
        </div>
      )}
    </section>
  )
}

/**
 * One row stands for a whole plugin: its Skills are listed by name in the second line, and a click
 * opens the plugin, not a Skill.
 */
function PluginSkillRow({ plugin, onOpen }: { plugin: InstalledPluginView; onOpen: () => void }) {
  const { displayName, skills } = plugin
  return (
    <li className="installed-row">
      <button type="button" className="installed-row-main" onClick={onOpen}>
        <PluginRowIcon plugin={plugin} name={displayName} />
        <span className="installed-row-text">
          <strong title={displayName}>{displayName}</strong>
          <small>{skills.map(({ name }) => humanizeId(name)).join(' · ')}</small>
        </span>
      </button>
    </li>
  )
}
