import { decodePercent } from '#shared/core/decode-percent.ts'
import { mediaFileInfo } from '#shared/media/media-files.ts'
import type { InstalledSkill, SkillFileEntry } from '#shared/skills/api.ts'

/**
 * The file inside a Skill that a link names, from the folder `base` (empty for the Skill's root). `undefined` for a web
 * address, for hidden files and for everything outside the Skill.
 */
export function resolveSkillPath(base: string, link: string | undefined): string | undefined {
  const target = link?.replace(/[?#].*$/s, '')
  if (!target || /^(?:[a-z][a-z\d+.-]*:|[/\\])/i.test(target)) return undefined
  const path = decodePercent(target)
  if (path === undefined) return undefined

  const segments = base ? base.split('/') : []
  for (const part of path.split('/')) {
    if (part === '' || part === '.') continue
    if (part !== '..') segments.push(part)
    else if (segments.pop() === undefined) return undefined
  }
  if (segments.length === 0 || segments.some((segment) => segment.startsWith('.'))) return undefined
  return segments.join('/')
}

/** What a Skill's About tab shows. */
export interface SkillDocument {
  file: string
  /** `undefined` when the file is too large to show. */
  text?: string
}

const GALLERY_LIMIT = 12

/** The pictures, videos and 3D models that a Skill shows itself with. */
export function galleryPaths(
  cover: InstalledSkill['cover'],
  document: SkillDocument | undefined,
  entries: readonly SkillFileEntry[],
): string[] {
  const isReadme = document !== undefined && document.file !== 'SKILL.md'
  const paths = [
    cover,
    ...(isReadme ? mediaReferences(document.text ?? '') : []),
    ...entries
      .filter(({ kind, path }) => kind === 'file' && path.startsWith('preview/'))
      .map(({ path }) => path),
  ]
  const shown = paths.filter((path) => path !== undefined).filter(isShownInGallery)
  return [...new Set(shown)].slice(0, GALLERY_LIMIT)
}

// Where a failed match could begin again, each pattern stops at the next start. So a README of a million "![" costs no
// more than its length.
const MARKDOWN_IMAGE = /!\[[^[\]]*\]\(\s*(?:<([^<>\n]+)>|([^\s<>()]+))/g
const HTML_MEDIA = /<(?:img|video|source|audio)\s(?:[^<>]*?\s)??src\s*=\s*(?:"([^"<>]+)"|'([^'<>]+)')/gi

function mediaReferences(text: string) {
  return [...text.matchAll(MARKDOWN_IMAGE), ...text.matchAll(HTML_MEDIA)]
    .sort((a, b) => a.index - b.index)
    .map(([, first, second]) => resolveSkillPath('', first ?? second))
}

function isShownInGallery(path: string) {
  const { mediaType } = mediaFileInfo(path) ?? {}
  return mediaType !== undefined && mediaType !== 'audio'
}
