import { decodePercent } from '#shared/core/decode-percent.ts'
import { isWebUrl } from './web-address.ts'
import { DRIVE_PATH_PATTERN, resolveWorkspaceFilePath } from './workspace-path.ts'

type MarkdownLinkKind =
  | { kind: 'anchor' }
  | { kind: 'file'; path: string }
  | { kind: 'web'; url: string }
  | { kind: 'unresolved' }

interface LinkPlace {
  workspacePath?: string
  baseDir?: string
  /** Whether the caller can open files of the workspace. */
  files: boolean
}

export function classifyMarkdownLink(
  href: string,
  { workspacePath, baseDir, files }: LinkPlace,
): MarkdownLinkKind {
  if (!href) return { kind: 'unresolved' }
  if (href.startsWith('#')) return { kind: 'anchor' }
  const path = files ? resolveWorkspaceFilePath(href, workspacePath, baseDir) : undefined
  if (path) return { kind: 'file', path }
  return isWebUrl(href) || isMailLink(href) ? { kind: 'web', url: href } : { kind: 'unresolved' }
}

export function isMailLink(url: string): boolean {
  return /^mailto:/i.test(url)
}

export function mailtoAddress(url: string): string {
  const address = url.slice('mailto:'.length).replace(/\?.*$/s, '')
  return decodePercent(address) ?? address
}

/** Relative addresses and the schemes that can do no harm pass; anything else becomes empty. */
export function safeUrl(url: string, drivePaths: boolean): string {
  if (drivePaths && DRIVE_PATH_PATTERN.test(url)) return url
  const scheme = /^([^/?#:]*):/.exec(url)?.[1]
  return scheme === undefined || /^(?:https?|mailto)$/i.test(scheme) ? url : ''
}
