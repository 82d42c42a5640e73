/*
 * Shows one chosen file of a Skill large and lets the reader pick another from a strip, which
 * appears only for two or more paths. The choice is kept as a path; clicks and arrow keys both
 * change it, and the stage and the selected option follow from the same derived value.
 */
import { useState, type KeyboardEvent } from 'react'
import { mediaFileInfo } from '#shared/media/media-files.ts'
import { t } from '../../../i18n/translate.ts'
import { moveFocusByKey } from '../../../ui/behavior/arrow-keys.ts'
import { PlayIcon } from '../../../ui/icons/icon-set.tsx'
import { SkillMedia, type SkillFolder } from './skill-media.tsx'
import './skill-gallery.css'
import '../texts.ts'

/** Pictures, videos and 3D models: one in full, above small ones to choose from. */
export function SkillGallery({ folder, paths }: { folder: SkillFolder; paths: readonly string[] }) {
  const [chosen, setChosen] = useState<string>()
  // A choice that has left paths falls back to the first entry: with a.png and b.png, a chosen
  // c.png shows a.png.
  const shown = paths.find((path) => path === chosen) ?? paths[0]
  if (shown === undefined) return null
  const chooseWithArrows = (event: KeyboardEvent<HTMLElement>) => {
    // The options are the buttons in the order of paths, so an index into them is also an index
    // into paths.
    const options = event.currentTarget.querySelectorAll<HTMLElement>('[role=option]')
    const next = moveFocusByKey(event, options, { axis: 'horizontal', homeAndEnd: true })
    // Without an index the choice stays. Index 0 is a valid answer, hence the comparison with
    // undefined.
    if (next !== undefined) setChosen(paths[next])
  }
  return (
    <div className="skill-gallery">
      <div className="skill-gallery-stage">
        <SkillMedia key={shown} folder={folder} path={shown} />
      </div>
      {paths.length > 1 && (
        <div
          className="skill-gallery-strip"
          role="listbox"
          aria-label={t('skills.pictures')}
          aria-orientation="horizontal"
          tabIndex={-1}
          onKeyDown={chooseWithArrows}
        >
          {paths.map((path) => (
            <button
              key={path}
              type="button"
              role="option"
              title={path}
              aria-label={path}
              aria-selected={path === shown}
              tabIndex={path === shown ? 0 : -1}
              onClick={() => setChosen(path)}
            >
              <SkillMedia folder={folder} path={path} compact />
              {mediaFileInfo(path)?.mediaType === 'video' && (
                <span className="skill-gallery-play">
                  <PlayIcon size="xs" />
                </span>
              )}
            </button>
          ))}
        </div>
      )}
    </div>
  )
}
