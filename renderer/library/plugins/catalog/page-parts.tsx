/*
 * Holds the building blocks of a plugin's page, from the header and the titled sections to facts,
 * keywords, screenshots and links. They draw what they are given and leave searching and other
 * actions to the caller; the screenshots alone keep state of their own, for the picture that is
 * open in a dialog. Names, descriptions, keywords and captions go through plainText or pluginName
 * here, so callers pass them raw.
 */
import { useState, type ReactNode } from 'react'
import { t } from '../../../i18n/translate.ts'
import { ExternalLinkIcon } from '../../../ui/icons/icon-set.tsx'
import { Chip } from '../../../ui/kit/marks.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { usePublisherAvatar } from '../../../widgets/plugins/market-pictures.ts'
import './catalog.css'
import { plainText, pluginName } from '../../../widgets/plugins/plain-text.ts'
import { publisherHandle } from './plugin-facts.ts'
import './texts.ts'

interface PluginPageHeaderProps {
  tile: ReactNode
  title: string
  badges?: ReactNode
  description: string
  /** The actions. */
  children: ReactNode
}

/**
 * Without `children` the box for the actions is left out, not drawn empty.
 */
export function PluginPageHeader({ tile, title, badges, description, children }: PluginPageHeaderProps) {
  return (
    <div className="plugin-page-header">
      {tile}
      <div className="plugin-page-heading">
        <h1>
          <span>{pluginName({ displayName: title })}</span>
          {badges}
        </h1>
        <p>{plainText(description)}</p>
      </div>
      {children && <div className="plugin-page-actions">{children}</div>}
    </div>
  )
}

export function PluginSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="plugin-section">
      <h2>{title}</h2>
      {children}
    </section>
  )
}

/** A term and its value, inside a `<dl className="plugin-facts">`. */
export function PluginFact({ term, children }: { term: string; children: ReactNode }) {
  return (
    <div>
      <dt>{term}</dt>
      <dd>{children}</dd>
    </div>
  )
}

interface PluginKeywordsProps {
  keywords: readonly string[]
  onSearch: (keyword: string) => void
}

export function PluginKeywords({ keywords, onSearch }: PluginKeywordsProps) {
  return (
    <span className="plugin-keywords">
      {keywords.map((keyword, at) => {
        // The limit of 60 applies to the label and the tooltip. A click searches for the keyword
        // as the plugin gave it.
        const text = plainText(keyword, 60)
        return (
          <button
            key={at}
            type="button"
            title={t('pluginCatalog.searchKeyword', { keyword: text })}
            onClick={() => onSearch(keyword)}
          >
            <Chip outline>{text}</Chip>
          </button>
        )
      })}
    </span>
  )
}

export function PluginScreenshots({ shots }: { shots: readonly { src: string; caption?: string }[] }) {
  // The position of the enlarged picture, or undefined while the dialog is closed. Position 0 is a
  // valid choice, so it has to be compared with undefined and not just tested for truth.
  const [chosen, setChosen] = useState<number>()
  // Comes after useState, because hooks must run on each render, even when there is nothing to
  // show.
  if (shots.length === 0) return null
  // A caption that is missing, or of which plainText leaves nothing, is replaced by a number
  // counted from 1: position 0 reads as screenshot 1.
  const titleOf = (at: number) =>
    plainText(shots[at]!.caption ?? '', 200) || t('pluginCatalog.screenshotNumber', { number: at + 1 })
  // The dialog also checks that the chosen picture still exists, since `shots` can get shorter
  // while it is open.
  return (
    <div className="plugin-screenshots" role="group" aria-label={t('pluginCatalog.screenshots')}>
      {shots.map(({ src, caption }, at) => (
        <figure key={at}>
          <button type="button" aria-label={titleOf(at)} onClick={() => setChosen(at)}>
            <img src={src} alt="" loading="lazy" />
          </button>
          {caption && <figcaption>{titleOf(at)}</figcaption>}
        </figure>
      ))}
      {chosen !== undefined && shots[chosen] && (
        <Dialog
          open
          size="lg"
          className="plugin-screenshot-dialog"
          title={titleOf(chosen)}
          onClose={() => setChosen(undefined)}
        >
          <img src={shots[chosen].src} alt={titleOf(chosen)} />
        </Dialog>
      )}
    </div>
  )
}

export function PublisherLabel({ plugin }: { plugin: { id: string; avatar?: string } }) {
  // Without a picture the handle stands alone.
  const avatar = usePublisherAvatar(plugin.avatar)
  return (
    <span className="plugin-publisher">
      {avatar && <img src={avatar} alt="" />}
      {publisherHandle(plugin.id)}
    </span>
  )
}

/** `url` is a repository's page on GitHub. */
export function RepositoryLink({ url }: { url: string }) {
  // Only the visible text loses the host, so it reads as owner and repository; the link keeps the
  // full address.
  return (
    <a className="plugin-link" href={url} target="_blank" rel="noreferrer">
      {breakablePluginId(url.replace('https://github.com/', ''))} <ExternalLinkIcon size="xs" />
    </a>
  )
}

/** Lets a line break after the first slash. */
export function breakablePluginId(text: string): ReactNode {
  // indexOf gives -1 without a slash, so 0 means there is nothing to split. For "acme/tool" `end`
  // is 5, which gives "acme/", a possible break, and "tool".
  const end = text.indexOf('/') + 1
  if (end === 0) return text
  return (
    <>
      {text.slice(0, end)}
      <wbr />
      {text.slice(end)}
    </>
  )
}
