/*
 * Shows a project's media files in a dialog and reports what the person picks. Reads supply the
 * projects and the shown project's files; purpose, `accept` and the search then narrow the files
 * down to tiles. A click on a tile either reports the file at once or toggles it in a list held by
 * the dialog, which the footer button submits. That list survives a change of search or project,
 * so one submission can mix files from several projects.
 */
import { useState } from 'react'
import { mediaFileInfo } from '#shared/media/media-files.ts'
import { listProjectFiles } from '../../client/requests/project-files.ts'
import { listProjects } from '../../client/requests/projects.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { searchText } from '../../ui/behavior/search-text.ts'
import { CheckIcon, SpinnerIcon, UploadIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { SearchInput } from '../../ui/kit/fields.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { fileNameOf } from '../../ui/markdown/workspace-path.ts'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { AssetThumbnail } from '../../widgets/media/assets/asset-preview.tsx'
import type { Asset } from '../../widgets/media/assets/asset.ts'
import '../../widgets/media/assets/texts.ts'
import { ThumbnailReaderProvider } from '../../widgets/media/thumbnail-reader.tsx'
import { useNearViewport } from '../../widgets/media/use-near-viewport.ts'
import './texts.ts'
import './transfer.css'

/**
 * `contentType` is worked out from the path when files are listed, and stays undefined for a name
 * that `mediaFileInfo` doesn't know.
 */
export type LibraryFile = Asset & { contentType?: string }

interface LibraryPickerProps {
  title: string
  projectId: string
  accept?: (file: LibraryFile) => boolean
  /** Also lists the files that were uploaded only as references. */
  includeReferences?: boolean
  uploading?: boolean
  /**
   * Its presence switches the dialog to choosing several files, and `onSelect` is then not called.
   * Both limits are inclusive: `min` holds back the confirming button, `max` stops further
   * additions.
   */
  multiple?: {
    min: number
    max: number
    /** The text of the confirming button. */
    action: (count: number) => string
    onSubmit: (files: LibraryFile[]) => void
  }
  onUpload?: () => void
  onSelect?: (file: LibraryFile) => void
  onClose: () => void
}

export function LibraryPicker({
  title,
  projectId,
  accept = () => true,
  includeReferences = false,
  uploading = false,
  multiple,
  onUpload,
  onSelect,
  onClose,
}: LibraryPickerProps) {
  const [search, setSearch] = useState('')
  // The prop only sets the starting project; a later change of `projectId` doesn't move the
  // selection.
  const [shownProject, setShownProject] = useState(projectId)
  const [chosen, setChosen] = useState<LibraryFile[]>([])
  const { data: projects = [] } = useRead(['library-projects'], listLibraryProjects)
  // The project id is part of the key, so that one project's files aren't taken for another's.
  const { data: files, error } = useRead(['library-files', shownProject], () =>
    listLibraryFiles(shownProject),
  )

  // Stays undefined until files have arrived, which is how the dialog tells loading from a project
  // with nothing to offer.
  const offered = files?.filter((file) => (includeReferences || file.purpose !== 'reference') && accept(file))
  const query = searchText(search.trim())
  const shown = offered?.filter(({ path, prompt = '' }) => searchText(`${path} ${prompt}`).includes(query))
  // Compares project and path, not objects: a fresh read builds new objects, and two projects can
  // hold the same path.
  const choiceOf = (file: LibraryFile) =>
    chosen.find((each) => each.projectId === file.projectId && each.path === file.path)
  const choose = (file: LibraryFile) => {
    if (!multiple) return onSelect?.(file)
    const earlier = choiceOf(file)
    // Comparing by identity works here because `earlier` is itself an element of `chosen`. With a
    // `max` of 3 and three chosen, a click on a fourth file does nothing, while a click on a
    // chosen one brings the count to 2.
    if (earlier) setChosen(chosen.filter((each) => each !== earlier))
    else if (chosen.length < multiple.max) setChosen([...chosen, file])
  }

  // Undefined when a single file is picked. Files are submitted in the order they were chosen,
  // including those the current search or project hides.
  const footer = multiple && (
    <>
      <span className="library-picker-count" role="status">
        {t('libraryPicker.pickedCount', { count: chosen.length, max: multiple.max })}
      </span>
      <Button
        variant="primary"
        disabled={chosen.length < multiple.min}
        onClick={() => multiple.onSubmit(chosen)}
      >
        {multiple.action(chosen.length)}
      </Button>
    </>
  )
  // Tiles win over an error. Without tiles the order is error, then spinner, then text: five
  // offered files with no hit give `noMatch`, no offered files give `empty`.
  return (
    <Dialog
      open
      size="lg"
      className="library-picker nokey"
      title={title}
      closeLabel={t('libraryPicker.closePicker')}
      footer={footer}
      onClose={onClose}
    >
      <div className="library-picker-toolbar">
        <SearchInput
          initialFocus
          value={search}
          placeholder={t('libraryPicker.search')}
          onChange={setSearch}
        />
        {projects.length > 1 && (
          <Select
            label={t('libraryFilters.project')}
            value={shownProject}
            options={projects.map(({ id, name }) => ({
              value: id,
              label: id === projectId ? t('libraryPicker.thisProject', { name }) : name,
            }))}
            onChange={setShownProject}
          />
        )}
        {onUpload && (
          <Button icon={uploading ? <SpinnerIcon /> : <UploadIcon />} disabled={uploading} onClick={onUpload}>
            {t('assetCanvas.upload')}
          </Button>
        )}
      </div>
      {shown?.length ? (
        <ThumbnailReaderProvider key={shownProject}>
          <div className="library-picker-grid">
            {shown.map((file) => (
              <LibraryPickerTile
                key={file.path}
                file={file}
                selected={multiple && choiceOf(file) !== undefined}
                onSelect={() => choose(file)}
              />
            ))}
          </div>
        </ThumbnailReaderProvider>
      ) : (
        <p className="transfer-state" role={error ? 'alert' : 'status'}>
          {error ??
            (offered ? t(offered.length ? 'libraryPicker.noMatch' : 'libraryPicker.empty') : <SpinnerIcon />)}
        </p>
      )}
    </Dialog>
  )
}

async function listLibraryProjects() {
  const projects = await listProjects()
  // Only an explicit `false` removes a project; a missing flag keeps it. `filter` makes a new
  // array, so the sort in place leaves the one from `listProjects` alone.
  return projects
    .filter(({ workspaceAvailable }) => workspaceAvailable !== false)
    .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
}

async function listLibraryFiles(projectId: string): Promise<LibraryFile[]> {
  const files = await listProjectFiles(projectId)
  // Drops directories and files without a media type, and stamps each remaining file with its
  // project, which the picker needs to tell choices apart. A file without `modifiedAt` sorts as an
  // empty string and so comes last.
  return files
    .flatMap(({ mediaType, directory, origin: _origin, ...file }) =>
      mediaType && !directory
        ? [{ ...file, mediaType, projectId, contentType: mediaFileInfo(file.path)?.contentType }]
        : [],
    )
    .sort((one, other) => (other.modifiedAt ?? '').localeCompare(one.modifiedAt ?? ''))
}

interface LibraryPickerTileProps {
  file: LibraryFile
  /** Only where several files can be chosen. */
  selected?: boolean
  onSelect: () => void
}

/**
 * With `selected` undefined React leaves out `aria-pressed`, so the tile is a plain button;
 * `false` makes it a toggle that isn't pressed. An empty prompt falls back to the file name, which
 * otherwise appears below the prompt.
 */
export function LibraryPickerTile({ file, selected, onSelect }: LibraryPickerTileProps) {
  const { ref, near } = useNearViewport<HTMLButtonElement>(true, true)
  const name = fileNameOf(file.path)
  // Other media types give `false`, which renders no badge.
  const badge = file.mediaType === 'video' ? t('assets.mediaType.video') : file.mediaType === 'model' && '3D'
  return (
    <button
      ref={ref}
      type="button"
      className={classes('library-picker-tile', selected && 'is-selected')}
      title={file.prompt || name}
      aria-pressed={selected}
      onClick={onSelect}
    >
      <span className="library-picker-picture">
        <AssetThumbnail asset={file} visible={near} large={false} />
        {badge && <span className="ui-media-badge">{badge}</span>}
        {selected && <CheckIcon size="sm" className="library-picker-check" />}
      </span>
      <strong>{file.prompt || name}</strong>
      {file.prompt && <small>{name}</small>}
    </button>
  )
}
