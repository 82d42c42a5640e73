/*
 * Shows one installed Skill with its gallery, its description or files, and its facts, and lets
 * the user try it in a project. A single read fetches the file list and the main document, and the
 * gallery and both tabs draw on that result. The folder object identifies the Skill and its
 * revision, and is handed to each part that loads files. Trying the Skill goes straight to its own
 * project if it has one, and otherwise through a popover that asks for a project.
 */
import { useMemo, useRef, useState, type ReactNode } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { FRONT_MATTER } from '#shared/skills/skill-files.ts'
import { getSkillFile, listSkillFiles } from '../../../client/requests/skills.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import type { OnTryPlugin } from '../../../navigation/initial-prompts.ts'
import { MoreIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Badge } from '../../../ui/kit/marks.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Tabs } from '../../../ui/kit/tabs.tsx'
import { PopoverMenu, type MenuItem } from '../../../ui/overlays/menu.tsx'
import { humanizeId } from '../../../widgets/composer/mentions/humanize-id.ts'
import { SkillIcon } from '../../../widgets/skills/skill-icon.tsx'
import { PluginPageHeader } from '../../plugins/catalog/page-parts.tsx'
import { PluginTryPopover } from '../../plugins/installed/try-popover.tsx'
import { PluginsLoadingRow } from '../../plugins/page-states.tsx'
import type { LibrarySkill } from '../installed/inventory.ts'
import { SkillInformation } from './skill-facts.tsx'
import { SKILL_TEXT_PREVIEW_MAX_BYTES, SkillFiles } from './skill-files.tsx'
import { SkillGallery } from './skill-gallery.tsx'
import { SkillMarkdown } from './skill-markdown.tsx'
import type { SkillFolder } from './skill-media.tsx'
import { galleryPaths, type SkillDocument } from './skill-paths.ts'
import '../../plugins/installed/plugin-page.css'
import '../../../widgets/skills/texts.ts'
import '../texts.ts'

interface SkillDetailPageProps {
  skill: LibrarySkill
  /** The project whose own Skill it is. */
  project?: ProjectRecord
  /** In place of the icon. */
  logo?: ReactNode
  /**
   * Shown as an alert above the gallery, apart from the errors of reading the content and of
   * starting a try, which have their own alerts.
   */
  error?: string
  actions: readonly MenuItem[]
  /** The button that updates the Skill, when there is an update. */
  update?: ReactNode
  /**
   * Called directly for a Skill that belongs to a project, and handed to the popover for one that
   * does not.
   */
  onTryPlugin: OnTryPlugin
}

/** An installed Skill. Give it the Skill's place and name as its key. */
export function SkillDetailPage(props: SkillDetailPageProps) {
  const { skill, project, logo, error, actions, update, onTryPlugin } = props
  const { scope, name, description, on, cover, installedAt = '', size } = skill
  const displayName = humanizeId(name)
  // Stands for the installed state of the Skill. When an update changes the date or the size, this
  // string changes, and with it the key of the read below, so the files are fetched anew.
  const revision = `${installedAt} ${size}`
  // Memoized by its parts so that a render with the same Skill passes on the same object. Listing
  // `revision` is what makes a new object after an update.
  const folder = useMemo(
    () => ({ scope, name, project: skill.project, revision }),
    [scope, name, skill.project, revision],
  )
  const content = useRead(['skill', folder], (signal) => readContent(folder, signal), { keepPrevious: true })
  // The defaults let the page render before the read has finished. A missing `document` without an
  // error is what shows the loading row.
  const { entries = [], truncated = false, document } = content.data ?? {}
  const gallery = useMemo(() => galleryPaths(cover, document, entries), [cover, document, entries])
  // The values double as text keys, since the panel's label is looked up as `skills.` followed by
  // the tab. This state and the chosen file belong to one Skill, so without a new key they would
  // carry over to the next.
  const [tab, setTab] = useState<'about' | 'files'>('about')
  // Undefined until a file is clicked. Up to then the Files tab shows the document that the About
  // tab is drawn from.
  const [chosenFile, setChosenFile] = useState<string>()

  const starting = useAction()
  const tryButton = useRef<HTMLButtonElement>(null)
  const [choosesProject, setChoosesProject] = useState(false)
  // The dollar sign and name form the same call that the facts column displays. A Skill named
  // `draw` gives `$draw `, and the space at the end lets the user type on.
  const prompt = `$${name} `
  // Without a project of its own, the button opens or closes the popover, which leaves out
  // projects of the type `plugin`. With one, it starts at once, and `starting` disables the button
  // meanwhile and holds the error for the alert.
  const startTrying = () => {
    if (skill.project === undefined) return setChoosesProject(!choosesProject)
    void starting.run(() => onTryPlugin({}, prompt, skill.project))
  }
  return (
    <article className="installed-page" aria-label={displayName}>
      <PluginPageHeader
        tile={logo ?? <SkillIcon large />}
        title={displayName}
        description={description || t('skills.noDescription')}
        badges={on === false && <Badge tone="outline">{t('skills.off')}</Badge>}
      >
        {update}
        <Button
          ref={tryButton}
          variant={update ? 'secondary' : 'primary'}
          disabled={starting.busy}
          aria-haspopup={skill.project === undefined ? 'dialog' : undefined}
          aria-expanded={skill.project === undefined ? choosesProject : undefined}
          onClick={startTrying}
        >
          {t(skill.project === undefined ? 'skills.tryIn' : 'skills.tryInProject')}
        </Button>
        <PopoverMenu
          placement="bottom-end"
          items={actions}
          trigger={(trigger) => (
            <IconButton {...trigger} label={t('skills.more', { name: displayName })}>
              <MoreIcon />
            </IconButton>
          )}
        />
      </PluginPageHeader>
      {choosesProject && (
        <PluginTryPopover
          displayName={displayName}
          hint={t('skills.promptAdded')}
          suits={({ type }) => type !== 'plugin'}
          emptyLabel={t('skills.noProjects')}
          target={{}}
          prompt={prompt}
          anchor={tryButton}
          onTry={onTryPlugin}
          onClose={() => setChoosesProject(false)}
        />
      )}
      {error && <Alert tone="danger" title={error} />}
      {starting.error && <Alert tone="danger" title={starting.error} />}
      <SkillGallery folder={folder} paths={gallery} />
      <div className="installed-columns">
        <div className="installed-main">
          <Tabs
            variant="pills"
            label={displayName}
            tabs={[
              { value: 'about', label: t('skills.about') },
              {
                value: 'files',
                label: t('skills.files'),
                count: content.data && entries.filter(({ kind }) => kind === 'file').length,
              },
            ]}
            value={tab}
            onChange={setTab}
          />
          <div className="installed-panel" role="tabpanel" aria-label={t(`skills.${tab}`)}>
            {content.error && <Alert tone="danger" title={content.error} />}
            {!document && !content.error && <PluginsLoadingRow label={t('skills.loading')} />}
            {document && tab === 'about' && <SkillAbout folder={folder} document={document} />}
            {document && tab === 'files' && (
              <SkillFiles
                folder={folder}
                entries={entries}
                truncated={truncated}
                selected={chosenFile ?? document.file}
                onSelect={setChosenFile}
              />
            )}
          </div>
        </div>
        <SkillInformation skill={skill} project={project} />
      </div>
    </article>
  )
}

function SkillAbout({ folder, document: { text } }: { folder: SkillFolder; document: SkillDocument }) {
  // Tests for undefined, not for emptiness: the text is left out when the file is too large,
  // whereas an empty file still goes to the Markdown view. `base` below is empty because the
  // document lies at the top of the Skill's folder.
  if (text === undefined) return <p className="plugin-note">{t('skills.noPreview')}</p>
  return <SkillMarkdown folder={folder} base="" text={text} />
}

/** The list of files, and the README; without one the instructions for the agent. */
async function readContent(folder: SkillFolder, signal: AbortSignal) {
  // The listing has to come first, since it decides which file is fetched and whether its size
  // allows it.
  const { entries, truncated } = await listSkillFiles(folder)
  // Compares the whole path, so a README in a subfolder does not match, while `ReadMe.md` at the
  // top does.
  const readme = entries.find(({ kind, path }) => kind === 'file' && path.toLowerCase() === 'readme.md')
  // Falls back in two steps: the listed `SKILL.md`, then its bare path if the listing lacks it.
  // The second has no size, which counts as 0, so the file is requested anyway and a failure
  // surfaces as the read's error.
  const { path: file, size = 0 } = readme ??
    entries.find(({ path }) => path === 'SKILL.md') ?? { path: 'SKILL.md' }
  const document: SkillDocument = { file }
  // A larger document keeps its `file` but gets no `text`. The Files tab can then still select it,
  // and the About tab says that there is no preview.
  if (size <= SKILL_TEXT_PREVIEW_MAX_BYTES) {
    const text = await (await getSkillFile(folder, file, signal)).text()
    // Front matter is cut from the instructions only. A README is shown as it is.
    document.text = readme ? text : text.replace(FRONT_MATTER, '')
  }
  return { entries, truncated, document }
}
