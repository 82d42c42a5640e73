/*
 * Shows the dialog in which the user picks a project type and writes the first prompt, starts
 * blank or imports a folder. The chosen type, the error and the sending state belong to the host,
 * and each action goes back to it through a callback. The prompt itself lives in the shared home
 * draft, so it survives a change of type and the late arrival of the composer. The dialog reads
 * the plugin types itself, and a plugin type stays pending until it is found among them.
 */
import { useLayoutEffect } from 'react'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import { settingsRoute } from '../../navigation/hash-routes.ts'
import { lazyPart } from '../../ui/behavior/lazy-part.tsx'
import { BlankIcon, FolderOpenIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { RadioButtons } from '../../ui/kit/radio-buttons.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { composerDrafts, homeDraftKey } from '../../widgets/composer/drafts/composer-drafts.ts'
import type { HomeComposerBoxProps } from '../../widgets/composer/home/first-message.ts'
import {
  HOME_PROJECT_TYPES,
  isBuiltInProjectType,
  projectTypeDescription,
  projectTypeTitle,
  type NewGameRequest,
} from '../../widgets/project-list/project-types.ts'
import { usePluginProjectTypes } from '../../widgets/project-list/use-plugin-project-types.ts'
import { NewGameArt, NewGameGlyph } from './new-game-card.tsx'
import { NewProjectRights } from './new-project-rights.tsx'
import './new-game.css'
import './texts.ts'
import '../../widgets/composer/texts.ts'

/**
 * The composer is loaded on demand. Until then EarlyPrompt takes its place, so the user can type
 * at once.
 */
const HomeComposerBox = lazyPart(
  async () => (await import('../../widgets/composer/home/home-composer-box.tsx')).HomeComposerBox,
  EarlyPrompt,
)

interface NewGameDialogProps {
  type: string
  /** Where the dialog grows from. */
  from: NewGameRequest['from']
  /** A project is being made. */
  sending: boolean
  /**
   * Comes from the host and covers its own actions, such as a blank start or a folder import. A
   * failure to load plugin types is shown separately.
   */
  error: string | undefined
  onTypeChange: (type: string) => void
  onSubmit: HomeComposerBoxProps['onSubmit']
  onStartBlank: () => void
  onImportFolder: () => void
  onClose: () => void
}

export function NewGameDialog({
  type,
  from,
  sending,
  error,
  onTypeChange,
  onSubmit,
  onStartBlank,
  onImportFolder,
  onClose,
}: NewGameDialogProps) {
  const { types: loadedTypes, failed, retry } = usePluginProjectTypes()
  // An empty list while loading lets the built-in types be drawn right away. loadedTypes itself
  // stays undefined, which is needed below to tell loading from missing.
  const types = loadedTypes ?? []
  const pluginType = types.find(({ id }) => id === type)
  // True both while the plugin types load and when the type is not among them. In both cases a
  // blank start is disabled; the warning appears only once the list has loaded.
  const pending = !isBuiltInProjectType(type) && !pluginType
  useNewGameOpenAnimation(from)
  const connectModel = () => {
    onClose()
    window.location.hash = settingsRoute('providers')
  }
  // Closing is ignored while a project is being made, and the buttons and type choices are
  // disabled for the same time.
  return (
    <Dialog
      open
      onClose={() => !sending && onClose()}
      size="lg"
      className="new-game-dialog"
      title={projectTypeTitle(type, types)}
      description={projectTypeDescription(type, types)}
      media={<NewGameArt type={type} pluginTypes={types} />}
      footer={
        <>
          <Button variant="ghost" icon={<BlankIcon />} disabled={sending || pending} onClick={onStartBlank}>
            {t('home.startBlank')}
          </Button>
          {desktopBridge()?.selectProjectDirectory && (
            <Button variant="ghost" icon={<FolderOpenIcon />} disabled={sending} onClick={onImportFolder}>
              {t('home.importFolder')}
            </Button>
          )}
        </>
      }
    >
      <RadioButtons label={t('newGame.types')} className="new-game-types">
        {[...HOME_PROJECT_TYPES, ...types.map(({ id }) => id)].map((each) => (
          <button
            key={each}
            type="button"
            role="radio"
            aria-checked={each === type}
            disabled={sending}
            onClick={() => onTypeChange(each)}
          >
            <NewGameGlyph type={each} pluginTypes={types} />
            <span>{projectTypeTitle(each, types)}</span>
          </button>
        ))}
      </RadioButtons>
      <HomeComposerBox
        draftKey="home"
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog opens to be written in
        autoFocus
        type={type}
        typePending={pending}
        placeholder={isBuiltInProjectType(type) ? t(`newGame.placeholder.${type}`) : t('home.placeholder')}
        disabled={sending}
        onConnectModel={connectModel}
        onSubmit={onSubmit}
      />
      {pluginType?.asks && <NewProjectRights name={pluginType.title} asks={pluginType.asks} />}
      {failed && (
        <Alert
          tone="danger"
          action={
            <Button size="sm" variant="ghost" onClick={retry}>
              {t('common.retry')}
            </Button>
          }
        >
          {t('createDialog.pluginsFailed')}
        </Alert>
      )}
      {pending && loadedTypes && <Alert tone="warning">{t('newGame.unavailableType')}</Alert>}
      {error && <Alert tone="danger">{error}</Alert>}
    </Dialog>
  )
}

/** Keeps what is typed before the prompt box has loaded. */
function EarlyPrompt() {
  // The textarea is uncontrolled: it takes the draft's prompt once and then writes each change
  // back. What was typed is therefore in the draft when the composer replaces it.
  const draft = composerDrafts.get(homeDraftKey('home'))
  return (
    <textarea
      className="new-game-early-prompt"
      aria-label={t('composer.prompt')}
      data-modal-initial-focus
      defaultValue={draft.getSnapshot().prompt}
      onChange={({ currentTarget }) => draft.update({ prompt: currentTarget.value })}
    />
  )
}

const OPEN_TIME = { duration: 200, easing: 'cubic-bezier(0.2, 0, 0, 1)' }

/** The dialog grows out of the card that opened it. */
function useNewGameOpenAnimation(from: NewGameRequest['from']) {
  // A layout effect runs before the browser paints, so the dialog is not seen at full size before
  // it starts to grow.
  useLayoutEffect(() => {
    const dialog = document.querySelector('.new-game-dialog')
    // A dialog opened without a card, for example by a plugin starter, has no place to grow from
    // and simply appears. The same goes for people who ask for reduced motion.
    if (!from || !dialog || window.matchMedia('(prefers-reduced-motion: reduce)').matches) return
    const to = dialog.getBoundingClientRect()
    // The size is a divisor below; zero would give an infinite or undefined scale.
    if (to.width === 0 || to.height === 0) return
    // The distance is taken between centres, because scaling works from the centre by default. A
    // card at left 100 with width 200 has its centre at 200, a dialog at left 300 with width 600
    // at 600. So x is 200 - 600 = -400, and the horizontal scale is 200 / 600, a third.
    const x = from.left + from.width / 2 - (to.left + to.width / 2)
    const y = from.top + from.height / 2 - (to.top + to.height / 2)
    const scale = `scale(${from.width / to.width}, ${from.height / to.height})`
    dialog.animate(
      [
        { transform: `translate(${x}px, ${y}px) ${scale}`, opacity: 0.4 },
        { transform: 'none', opacity: 1 },
      ],
      OPEN_TIME,
    )
  }, [from])
}
