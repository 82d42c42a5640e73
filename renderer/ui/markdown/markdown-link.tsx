import type { MouseEvent, ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { CopyIcon, ExternalLinkIcon, GlobeIcon } from '../icons/icon-set.tsx'
import { ContextMenuArea, type MenuItem } from '../overlays/menu.tsx'
import { copyText } from './copy-text.ts'
import { useMarkdownOptions } from './markdown-context.ts'
import { classifyMarkdownLink, isMailLink, mailtoAddress, safeUrl } from './markdown-link-kind.ts'
import { isWebUrl } from './web-address.ts'
import { WorkspaceFileLink } from './workspace-file-link.tsx'
import './texts.ts'

interface MarkdownLinkProps {
  href: string
  /** The link's words, for the clipboard. */
  text: string
  children: ReactNode
}

export function MarkdownLink({ href, text, children }: MarkdownLinkProps) {
  const { workspacePath, baseDir, onOpenWorkspaceFile } = useMarkdownOptions()
  const files = onOpenWorkspaceFile !== undefined
  const safe = safeUrl(href, files && workspacePath !== undefined)
  const link = classifyMarkdownLink(safe, { workspacePath, baseDir, files })
  switch (link.kind) {
    case 'file':
      return (
        <WorkspaceFileLink href={safe} path={link.path}>
          {children}
        </WorkspaceFileLink>
      )
    case 'web':
      return (
        <WebLink url={link.url} text={text}>
          {children}
        </WebLink>
      )
    case 'anchor':
      return (
        <a href={safe} onClick={showHeading}>
          {children}
        </a>
      )
    case 'unresolved':
      return (
        <UnresolvedLink href={href} text={text}>
          {children}
        </UnresolvedLink>
      )
  }
}

/** The URL's hash is the application's route, so following the link normally would leave the page. */
function showHeading(event: MouseEvent<HTMLAnchorElement>) {
  event.preventDefault()
  const { hash, baseURI, parentElement } = event.currentTarget
  const headings = parentElement!.closest('.markdown-content')!.querySelectorAll('h1, h2, h3, h4, h5, h6')
  const wanted = [...headings].find(
    (heading) => new URL(`#${headingName(heading.textContent)}`, baseURI).hash === hash,
  )
  wanted?.scrollIntoView() // at once: on a smooth way there, the text's height changes
}

/** A heading's anchor: "The Beam, at night" is "the-beam-at-night". */
function headingName(text: string) {
  return text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\s_-]/gu, '')
    .replace(/\s/g, '-')
}

function WebLink({ url, text, children }: { url: string; text: string; children: ReactNode }) {
  const { onOpenInBrowser } = useMarkdownOptions()
  const mail = isMailLink(url)
  const openInPanel = onOpenInBrowser && isWebUrl(url) ? () => onOpenInBrowser(url) : undefined
  const items: MenuItem[] = [
    {
      label: t(mail ? 'markdown.openInMailApp' : 'markdown.openInSystemBrowser'),
      icon: <ExternalLinkIcon />,
      onSelect: () => window.open(url, '_blank', 'noopener,noreferrer'),
    },
    'separator',
    {
      label: t(mail ? 'markdown.copyEmail' : 'markdown.copyLink'),
      icon: <CopyIcon />,
      onSelect: () => copyText(mail ? mailtoAddress(url) : url),
    },
    copyLinkText(text),
  ]
  if (openInPanel)
    items.unshift({ label: t('markdown.openInBrowserPanel'), icon: <GlobeIcon />, onSelect: openInPanel })
  return (
    <ContextMenuArea inline items={items}>
      <a href={url} target="_blank" rel="noreferrer" title={mail ? mailtoAddress(url) : url}>
        {children}
      </a>
      {openInPanel && (
        <button
          type="button"
          className="markdown-open-in-browser"
          aria-label={t('markdown.openInBrowserPanel')}
          title={t('markdown.openInBrowserPanel')}
          onClick={openInPanel}
        >
          <GlobeIcon size="xs" />
        </button>
      )}
    </ContextMenuArea>
  )
}

/** A link that leads nowhere from here stays readable. */
function UnresolvedLink({ href, text, children }: MarkdownLinkProps) {
  const copyLink = { label: t('markdown.copyLink'), icon: <CopyIcon />, onSelect: () => copyText(href) }
  return (
    <ContextMenuArea inline items={href ? [copyLink, copyLinkText(text)] : [copyLinkText(text)]}>
      <span
        className="markdown-unresolved-link"
        title={href ? t('markdown.cannotOpenLink', { href }) : undefined}
      >
        {children}
      </span>
    </ContextMenuArea>
  )
}

function copyLinkText(text: string): MenuItem {
  return { label: t('markdown.copyLinkText'), onSelect: () => copyText(text) }
}
