/*
 * Draws the page of one market Skill or of a collection, both through the same frame of title,
 * facts, install button, description and side column. A collection keeps the name of a Skill
 * opened from it in its own state and then draws that Skill's page in its place, with a way back.
 * Installed marks come from the set of names that the caller passes down, so they change only when
 * that set does. Installing is left to MarketInstallMenu, which reports the target upwards through
 * onInstalled.
 */
import { useState, type ReactNode } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type {
  MarketSkill,
  MarketSkillCollection,
  SkillMarketListing,
  SkillTarget,
} from '#shared/skills/api.ts'
import { t } from '../../../i18n/translate.ts'
import { ArrowLeftIcon, CheckIcon, ChevronRightIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { humanizeId } from '../../../widgets/composer/mentions/humanize-id.ts'
import { formatFileSize } from '../../../widgets/media/assets/asset.ts'
import { SkillIcon } from '../../../widgets/skills/skill-icon.tsx'
import { PluginFact, PluginSection } from '../../plugins/catalog/page-parts.tsx'
import { appliesToLabels } from '../../plugins/catalog/plugin-facts.ts'
import { MarketInstallMenu } from './install-menu.tsx'
import { MarketCover } from './market-cover.tsx'
import { categoryNames, collectionSkills } from './market.ts'
import './market-pages.css'
import '../../plugins/catalog/texts.ts'
import '../texts.ts'

interface MarketPageProps {
  listing: SkillMarketListing
  /** The names of all installed Skills. */
  installed: ReadonlySet<string>
  projects: readonly ProjectRecord[]
}

interface MarketCollectionViewProps extends MarketPageProps {
  collection: MarketSkillCollection
  /**
   * The name is that of the opened Skill, or the first of the installed names when the whole
   * collection was installed.
   */
  onInstalled: (name: string, target: SkillTarget) => void
}

export function MarketCollectionView({ collection, onInstalled, ...market }: MarketCollectionViewProps) {
  const { listing, installed, projects } = market
  const { id, title, description, cover } = collection
  // Undefined shows the collection itself. Following a link replaces the name rather than stacking
  // it, so one step back returns to the collection.
  const [openName, setOpenName] = useState<string>()
  const skills = collectionSkills(collection, listing)
  // Searches the whole listing and not just the collection, since a linked Skill may belong
  // elsewhere. A name that is no longer listed gives undefined, and the collection shows again.
  const opened = listing.skills.find(({ name }) => name === openName)
  if (opened) {
    return (
      <MarketSkillView
        key={opened.name}
        {...market}
        skill={opened}
        back={{ label: title, onBack: () => setOpenName(undefined) }}
        onOpenSkill={setOpenName}
        onInstalled={(target) => onInstalled(opened.name, target)}
      />
    )
  }
  // Installing the lead brings the Skills that it links to.
  const names = skills[0]?.name === id ? [id] : skills.map(({ name }) => name)
  // Skills without projectTypes add nothing here. If no labels come out, the empty join is
  // filtered from the facts, so that no separator trails after the count.
  const types = appliesToLabels(skills.flatMap(({ projectTypes = [] }) => projectTypes))
  return (
    <MarketPage
      cover={cover && <MarketCover cover={cover} large />}
      title={title}
      facts={[t('skills.count', { count: skills.length }), types.join(' · ')].filter(Boolean).join(' · ')}
      install={
        <MarketInstallMenu
          names={names}
          label={t('skillDiscover.installCollection')}
          title={title}
          installed={skills.every(({ name }) => installed.has(name))}
          projects={projects}
          onInstalled={(target) => onInstalled(names[0]!, target)}
        />
      }
      description={description}
      side={
        <PluginSection title={t('skillDiscover.collectionSkills')}>
          <MarketSkillList skills={skills} lead={id} installed={installed} onOpen={setOpenName} />
        </PluginSection>
      }
    />
  )
}

interface MarketSkillViewProps extends MarketPageProps {
  skill: MarketSkill
  /** Shows the Skill's own cover. */
  hero?: boolean
  /** Leads back to the collection from which it was opened. */
  back?: { label: string; onBack: () => void }
  /**
   * Left out when a collection page is behind this one; the link to the collection then isn't
   * drawn.
   */
  onOpenCollection?: (id: string) => void
  onOpenSkill: (name: string) => void
  onInstalled: (target: SkillTarget) => void
}

export function MarketSkillView(props: MarketSkillViewProps) {
  const { skill, listing, installed, projects, hero = false, back } = props
  const { onOpenCollection, onOpenSkill, onInstalled } = props
  const { name, description, motion, links = [], projectTypes, size, scripts } = skill
  // For reading only: installing and the installed check use the raw name, which the page also
  // shows after a dollar sign as the call.
  const displayName = humanizeId(name)
  // A Skill without a collection, or with one that isn't listed, gives undefined; the link to it
  // and the fallback cover then fall away.
  const collection = listing.collections.find(({ id }) => id === skill.collection)
  // The Skill's own cover comes first, then the collection's. It is drawn only with hero, so a
  // Skill opened from a collection gets the icon instead.
  const cover = skill.cover ?? collection?.cover
  // Follows the order of links and drops names that the listing lacks: links a and x with only a
  // listed give just a.
  const linked = links.flatMap((link) => listing.skills.find((candidate) => candidate.name === link) ?? [])
  return (
    <MarketPage
      back={
        back && (
          <Button variant="ghost" icon={<ArrowLeftIcon size="sm" />} onClick={back.onBack}>
            {back.label}
          </Button>
        )
      }
      cover={hero && cover && <MarketCover cover={cover} motion={motion} large />}
      title={displayName}
      facts={categoryNames(skill, listing)}
      install={
        <MarketInstallMenu
          names={[name]}
          label={t('skillDiscover.install')}
          title={displayName}
          installed={installed.has(name)}
          projects={projects}
          onInstalled={onInstalled}
        />
      }
      description={description}
      side={
        <>
          <PluginSection title={t('pluginCatalog.information')}>
            <dl className="plugin-facts">
              {projectTypes && (
                <PluginFact term={t('skills.worksWith')}>
                  {appliesToLabels(projectTypes).join(' · ')}
                </PluginFact>
              )}
              <PluginFact term={t('skills.call')}>
                <code>${name}</code>
              </PluginFact>
              <PluginFact term={t('skills.size')}>{formatFileSize(size)}</PluginFact>
              {scripts && <PluginFact term={t('skills.scripts')}>{t('skills.scriptsHint')}</PluginFact>}
              {collection && !back && onOpenCollection && (
                <PluginFact term={t('skillDiscover.partOf')}>
                  <button
                    type="button"
                    className="plugin-link"
                    onClick={() => onOpenCollection(collection.id)}
                  >
                    {collection.title}
                  </button>
                </PluginFact>
              )}
            </dl>
          </PluginSection>
          {linked.length > 0 && (
            <PluginSection title={t('skillDiscover.installsWith')}>
              <MarketSkillList skills={linked} installed={installed} onOpen={onOpenSkill} />
            </PluginSection>
          )}
        </>
      }
    />
  )
}

interface MarketPageFrameProps {
  back?: ReactNode
  /** In place of the icon beside the title. */
  cover?: ReactNode
  title: string
  /**
   * An empty string leaves the line out.
   */
  facts: string
  install: ReactNode
  description: string
  side: ReactNode
}

/**
 * Lays out the slots and knows nothing of the Skill behind them. A falsy cover, such as the false
 * from hero && cover, brings the icon into the header, so a page has one or the other.
 */
function MarketPage({ back, cover, title, facts, install, description, side }: MarketPageFrameProps) {
  return (
    <article className="skill-market-page">
      {back && <div>{back}</div>}
      {cover}
      <header className="skill-market-head">
        {!cover && <SkillIcon large />}
        <div>
          <h1>{title}</h1>
          {facts && <p>{facts}</p>}
        </div>
        {install}
      </header>
      <div className="skill-market-columns">
        <p className="skill-market-about">{description}</p>
        <div className="skill-market-side">{side}</div>
      </div>
    </article>
  )
}

interface MarketSkillListProps {
  skills: readonly MarketSkill[]
  /** The name of the Skill to begin with. */
  lead?: string
  installed: ReadonlySet<string>
  onOpen: (name: string) => void
}

/**
 * Keeps the order it is given: collectionSkills has already put the lead first, and here lead only
 * adds its label. The raw name goes to onOpen, as the listing is searched by it and not by the
 * shown one.
 */
function MarketSkillList({ skills, lead, installed, onOpen }: MarketSkillListProps) {
  return (
    <ul className="skill-market-list">
      {skills.map(({ name, description }) => (
        <li key={name}>
          <button type="button" onClick={() => onOpen(name)}>
            <SkillIcon />
            <span>
              <strong>
                {humanizeId(name)}
                {name === lead && <em>{t('skillDiscover.lead')}</em>}
              </strong>
              <small>{description}</small>
            </span>
            {installed.has(name) && (
              <span title={t('skillDiscover.installed')}>
                <CheckIcon size="sm" />
                <span className="visually-hidden">{t('skillDiscover.installed')}</span>
              </span>
            )}
            <ChevronRightIcon size="sm" />
          </button>
        </li>
      ))}
    </ul>
  )
}
