/*
 * Shows the files of a Skill as an indented list next to a view of the selected one. The selection
 * belongs to the caller: a click reports a path, and the path comes back as a prop. The view then
 * decides by extension and size between media, text and a note that there is no preview. Text is
 * loaded only once such a file is shown, and Markdown is rendered instead of printed.
 */
import type { CSSProperties } from 'react'
import { fileExtension, mediaFileInfo } from '#shared/media/media-files.ts'
import type { SkillFileEntry, SkillFileListing } from '#shared/skills/api.ts'
import { FRONT_MATTER, SKILL_TEXT_EXTENSIONS } from '#shared/skills/skill-files.ts'
import { getSkillFile } from '../../../client/requests/skills.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { FileTextIcon, FolderIcon } from '../../../ui/icons/icon-set.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { formatFileSize } from '../../../widgets/media/assets/asset.ts'
import { SkillMarkdown } from './skill-markdown.tsx'
import { SkillMedia, type SkillFolder } from './skill-media.tsx'
import './skill-files.css'
import '../texts.ts'

/**
 * 524,288 bytes. The detail page applies the same limit to its main document, so a file too large
 * for one view is too large for the other.
 */
export const SKILL_TEXT_PREVIEW_MAX_BYTES = 512 * 1024

interface SkillFilesProps extends SkillFileListing {
  folder: SkillFolder
  /** The path of the file on show. */
  selected: string
  onSelect: (path: string) => void
}

export function SkillFiles({ folder, entries, truncated, selected, onSelect }: SkillFilesProps) {
  // Undefined if the path is not in the listing, which can happen with the caller's fallback path.
  // The list then stands alone. Where there is an entry, its path is the key of the view, so
  // another file starts with a fresh one.
  const shown = entries.find(({ path }) => path === selected)
  return (
    <div className="skill-files">
      <ul className="skill-files-tree" aria-label={t('skills.files')}>
        {entries.map(({ path, kind }) => {
          // The number of slashes gives the indentation, and the last part gives the name.
          // `docs/img/a.png` has three parts, so its depth is 2 and its name `a.png`. The full
          // path stays available as the tooltip.
          const parts = path.split('/')
          const name = parts.at(-1)
          return (
            <li key={path} style={{ '--depth': parts.length - 1 } as CSSProperties}>
              {kind === 'folder' ? (
                <div title={path}>
                  <FolderIcon size="sm" />
                  <span>{name}</span>
                </div>
              ) : (
                <button
                  type="button"
                  title={path}
                  aria-current={path === selected || undefined}
                  onClick={() => onSelect(path)}
                >
                  <FileTextIcon size="sm" />
                  <span>{name}</span>
                </button>
              )}
            </li>
          )
        })}
        {truncated && <li className="plugin-note">{t('skills.moreFiles')}</li>}
      </ul>
      {shown && <SkillFileView key={shown.path} folder={folder} entry={shown} />}
    </div>
  )
}

function SkillFileView({ folder, entry: { path, size } }: { folder: SkillFolder; entry: SkillFileEntry }) {
  // Lowercased before the lookup, so `NOTES.TXT` is treated like `notes.txt`.
  const isText = SKILL_TEXT_EXTENSIONS.has(fileExtension(path).toLowerCase())
  // Media is tested before text, so an extension known as both is shown as media. The size limit
  // applies to text alone, and a file of unknown size passes it as 0.
  const isMedia = mediaFileInfo(path) !== undefined
  return (
    <section className="skill-file" aria-label={path}>
      <header>
        <strong>{path}</strong>
        {size !== undefined && <small>{formatFileSize(size)}</small>}
      </header>
      {isMedia ? (
        <SkillMedia folder={folder} path={path} />
      ) : isText && (size ?? 0) <= SKILL_TEXT_PREVIEW_MAX_BYTES ? (
        <SkillText folder={folder} path={path} />
      ) : (
        <p className="plugin-note">{t('skills.noPreview')}</p>
      )}
    </section>
  )
}

function SkillText({ folder, path }: { folder: SkillFolder; path: string }) {
  const { scope, project, name, revision } = folder
  // The key names everything that identifies the content. Without `revision`, an updated Skill
  // could go on showing the text of the old one.
  const { data, error } = useRead(['skill-text', scope, project, name, revision, path], async (signal) =>
    (await getSkillFile(folder, path, signal)).text(),
  )
  if (error) return <Alert tone="danger" title={error} />
  // Compares with undefined because an empty file is loaded too, and must not leave the spinner
  // turning.
  if (data === undefined) return <Spinner size="sm" label={t('skills.loading')} />
  if (!/\.(?:md|markdown)$/i.test(path)) return <pre>{data}</pre>
  // `base` is the folder of the file: `docs/guide.md` gives `docs`. For a file at the top,
  // `lastIndexOf` returns -1, and without the `Math.max` the slice would cut off the last
  // character instead of giving an empty base. Front matter is removed from the top-level
  // `SKILL.md` alone.
  return (
    <SkillMarkdown
      folder={folder}
      base={path.slice(0, Math.max(path.lastIndexOf('/'), 0))}
      text={path === 'SKILL.md' ? data.replace(FRONT_MATTER, '') : data}
    />
  )
}
