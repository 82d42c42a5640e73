/*
 * Collects what a new project needs and creates it, either after the user submits the form or at
 * once when direct is set. The type comes from the user's choice, the folder's detected type, the
 * mentioned plugins and the requested type, all worked out again on each render. Creation waits
 * until the plugin list, the folder's type and, where needed, the plugin types are known. In
 * direct mode nothing is drawn until there is a question or an error; from then on the user must
 * submit. Leaving the dialog aborts the signal given to the running creation.
 */
import { useEffect, useEffectEvent, useId, useRef, useState, type FormEvent } from 'react'
import type { ComposerCapabilities } from '#shared/plugins/composer-capabilities.ts'
import type { ProjectLocation } from '#shared/projects/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { projectTypeForCreation } from '#shared/projects/project-runtime.ts'
import { errorText } from '../../client/api-error.ts'
import { getComposerCapabilities } from '../../client/requests/plugins.ts'
import { detectFolderProjectType } from '../../client/requests/projects.ts'
import { getProjectLocation } from '../../client/requests/settings.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { FolderIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { Field, TextArea, TextInput } from '../../ui/kit/fields.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import type { FirstMessage } from '../../widgets/composer/home/first-message.ts'
import { presentMentions } from '../../widgets/composer/mentions/mention-suggestions.ts'
import { projectTypeOptions } from '../../widgets/project-list/project-type-marks.tsx'
import {
  DEFAULT_PROJECT_TYPE,
  isBuiltInProjectType,
  projectTypeRequest,
  projectTypeScope,
  untitledProjectName,
} from '../../widgets/project-list/project-types.ts'
import { usePluginProjectTypes } from '../../widgets/project-list/use-plugin-project-types.ts'
import { NewProjectRights } from './new-project-rights.tsx'
import { ProjectCreation, type StartedConversation } from './project-creation.ts'
import { pickProjectFolder } from './project-folder.ts'
import { chooseProjectType, pluginTypesMatter } from './project-type-choice.ts'
import './new-game.css'
import '../../settings/texts.ts'
import './texts.ts'

/**
 * The input applies this limit while typing; create trims the name afterwards, which can only make
 * it shorter.
 */
const MAX_NAME_LENGTH = 120

interface CreateProjectDialogProps {
  initialType?: string
  initialWorkspacePath?: string
  firstMessage?: FirstMessage
  /** Creates the project at once, and shows the dialog only for a question or an error. */
  direct?: boolean
  onClose: () => void
  onCreated: (project: ProjectRecord, started?: StartedConversation) => void
  onOpenProject: (projectId: string) => void
}

export function CreateProjectDialog({
  initialType = DEFAULT_PROJECT_TYPE,
  initialWorkspacePath,
  firstMessage,
  direct = false,
  onClose,
  onCreated,
  onOpenProject,
}: CreateProjectDialogProps) {
  // Ties the submit button to the form, because the button sits in the dialog's footer, outside
  // the form element.
  const formId = useId()
  // The prompt is only the starting value. Edits stay here, and create sends this text in place of
  // the original.
  const [message, setMessage] = useState(firstMessage?.prompt ?? '')
  const [name, setName] = useState('')
  const folder = useProjectFolder(initialWorkspacePath)
  // Remembers the folder that was set when the type was picked, so that a later change of folder
  // can be noticed.
  const [handChoice, setHandChoice] = useState<{ type: string; folder?: string }>()
  const plugins = useMentionablePlugins()
  const pluginTypes = usePluginProjectTypes()
  const location = useRead(['project-location'], () => getProjectLocation()).data // only a hint

  // Worked out from the edited text, so the plugins considered below follow what the message says
  // now.
  const mentions = presentMentions(message, firstMessage?.mentions ?? [])
  // Name and marketplace must both match, since a plugin of the same name from another marketplace
  // is a different one.
  const mentioned = (plugins.list ?? []).filter((plugin) =>
    mentions.some((each) => each.name === plugin.name && each.marketplaceId === plugin.marketplaceId),
  )
  // A hand choice has full weight only for the folder it was made with. Pick 'general' without a
  // folder and then choose folder A: the stored folder is undefined, the path is A, and this
  // becomes undefined, so the type detected in A wins. Pick 'general' again and it beats the
  // detection.
  const handChoiceForFolder = handChoice && handChoice.folder === folder.path ? handChoice.type : undefined
  // The order is the rule: a hand choice for this folder, then the detected type, then a hand
  // choice made for another folder. It stays undefined if there is none, so that a real choice can
  // be told from the requested type.
  const chosen = handChoiceForFolder ?? folder.detectedType ?? handChoice?.type
  const requested = projectTypeForCreation(firstMessage?.type ?? initialType)
  const desired = chosen ?? requested
  const choice = chooseProjectType({ chosen, requested, mentioned, pluginTypes: pluginTypes.types })

  const type = choice.pluginTypes.find(({ id }) => id === choice.type)
  // Plugins that are mentioned, would be turned on by this choice and ask for rights. The user has
  // to see these rights before the project is made.
  const asking = mentioned.filter(({ id, asks }) => asks && choice.turnOn.includes(id))

  // Without a folder there is nothing to detect, and a hand choice for this folder makes the
  // answer unnecessary. Otherwise creation waits for the detection.
  const folderReady = !folder.path || handChoiceForFolder !== undefined || folder.detected
  // A built-in type does not have to wait for the plugin types to load.
  const typesReady = isBuiltInProjectType(desired) || pluginTypes.types !== undefined
  const ready = plugins.list !== undefined && folderReady && typesReady
  const typesFailed = pluginTypes.failed && pluginTypesMatter(desired, mentioned)
  // Choosing a type by hand is a way past a failed detection, so its error is then no longer
  // shown.
  const detectionError = handChoiceForFolder === undefined ? folder.detectionError : undefined
  const showsError = plugins.failed || typesFailed || detectionError !== undefined

  const creation = useCreation(onCreated)
  const create = () => {
    // The submit button is disabled under the same conditions, but the direct path calls create
    // without the button.
    if (creation.running || !ready || choice.unavailable) return
    // A blank name or a missing folder adds no key at all, because spreading an empty string or
    // undefined adds nothing. The name '  ' is therefore left out, not sent as ''.
    creation.run(choice.suits, {
      fields: {
        ...(name.trim() && { name: name.trim() }),
        ...projectTypeRequest(choice.type),
        ...(folder.path && { workspacePath: folder.path }),
      },
      turnOn: choice.turnOn,
      message: firstMessage && { ...firstMessage, text: message, mentions },
    })
  }

  // In direct mode these are the reasons to stop and show the dialog. A type other than the
  // requested one counts: if 'web-game' was requested and the choice comes out as something else,
  // the user sees it before anything is created.
  const hasQuestion =
    showsError || choice.unavailable || (ready && (choice.type !== requested || asking.length > 0))
  // Goes from false to true and never back, so a dialog that has appeared does not vanish when its
  // question is settled.
  const [visible, setVisible] = useState(!direct)
  // Setting state during render makes React render again before it shows anything. The check of
  // visible keeps this from looping.
  if (!visible && (hasQuestion || creation.error !== undefined)) setVisible(true)
  // Lets the effect call the latest create without listing it as a dependency; otherwise each
  // render would run the effect again.
  const createAtOnce = useEffectEvent(create)
  // A failed creation makes the dialog visible, which turns this false. So an automatic start is
  // not repeated after an error, and the next try is the user's.
  const startsAtOnce = !visible && ready && !hasQuestion
  useEffect(() => {
    if (startsAtOnce) createAtOnce()
  }, [startsAtOnce])
  // This return must stay below the hooks, which have to run in the same order on each render.
  if (!visible) return null

  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault()
    create()
  }
  // Closing is refused while a creation runs, since unmounting would abort its signal.
  const close = () => !creation.running && onClose()
  // An error ends the waiting even though ready is still false: the user has to retry, and a
  // spinner would suggest progress.
  const isWaiting = creation.running || (!ready && !showsError)
  return (
    <Dialog
      open
      onClose={close}
      title={t('createDialog.newProject')}
      footer={
        <>
          <Button disabled={creation.running} onClick={close}>
            {t('common.cancel')}
          </Button>
          <Button
            type="submit"
            form={formId}
            variant="primary"
            disabled={creation.running || !ready || choice.unavailable}
            icon={isWaiting && <Spinner size="sm" />}
          >
            {firstMessage ? t('createDialog.createAndStart') : t('common.create')}
          </Button>
        </>
      }
    >
      <form id={formId} className="create-project-form" onSubmit={submit}>
        {firstMessage && (
          <Field label={t('createDialog.firstMessage')}>
            {(control) => (
              <TextArea
                {...control}
                rows={3}
                value={message}
                disabled={creation.running}
                onChange={({ currentTarget }) => setMessage(currentTarget.value)}
              />
            )}
          </Field>
        )}
        <Field label={t('common.name')}>
          {(control) => (
            <TextInput
              {...control}
              value={name}
              maxLength={MAX_NAME_LENGTH}
              disabled={creation.running}
              placeholder={
                folder.path?.split(/[\\/]/).findLast(Boolean) ??
                (firstMessage
                  ? t('createDialog.namedFromPrompt')
                  : untitledProjectName(projectTypeScope(choice.type).type))
              }
              onChange={({ currentTarget }) => setName(currentTarget.value)}
            />
          )}
        </Field>
        <Field label={t('createDialog.type')}>
          {({ id }) => (
            <Select
              id={id}
              label={t('createDialog.type')}
              value={choice.type}
              options={projectTypeOptions(choice.builtInTypes, choice.pluginTypes)}
              disabled={creation.running}
              onChange={(type) => setHandChoice({ type, folder: folder.path })}
            />
          )}
        </Field>
        <WorkspaceField folder={folder} location={location} disabled={creation.running} />
        {type?.asks && <NewProjectRights name={type.title} asks={type.asks} />}
        {asking.map(({ id, displayName, asks = [] }) => (
          <NewProjectRights key={id} name={displayName} asks={asks} />
        ))}
      </form>
      {(plugins.failed || typesFailed) && (
        <RetryAlert
          message={t('createDialog.pluginsFailed')}
          onRetry={plugins.failed ? plugins.retry : pluginTypes.retry}
        />
      )}
      {detectionError !== undefined && <RetryAlert message={detectionError} onRetry={folder.detectAgain} />}
      {choice.unavailable && <Alert tone="warning">{t('newGame.unavailableType')}</Alert>}
      {folder.owner && <FolderOwner owner={folder.owner} onOpen={onOpenProject} />}
      {(creation.error ?? folder.error) !== undefined && (
        <Alert tone="danger">{creation.error ?? folder.error}</Alert>
      )}
    </Dialog>
  )
}

function RetryAlert({ message, onRetry }: { message: string; onRetry: () => void }) {
  return (
    <Alert
      tone="danger"
      action={
        <Button size="sm" onClick={onRetry}>
          {t('common.retry')}
        </Button>
      }
    >
      {message}
    </Alert>
  )
}

/**
 * Shown when the picked folder already belongs to a project; the user can open that project
 * instead.
 */
function FolderOwner({ owner, onOpen }: { owner: ProjectRecord; onOpen: (projectId: string) => void }) {
  return (
    <Alert
      action={
        <Button size="sm" onClick={() => onOpen(owner.id)}>
          {t('creator.openProject')}
        </Button>
      }
    >
      {t('creator.folderInUse', { name: owner.name })}
    </Alert>
  )
}

interface WorkspaceFieldProps {
  folder: ReturnType<typeof useProjectFolder>
  location: ProjectLocation | undefined
  disabled: boolean
}

function WorkspaceField({ folder, location, disabled }: WorkspaceFieldProps) {
  const hint = folder.path ? t('createDialog.usesFolder') : location?.location && t('createDialog.newFolder')
  // The chosen folder comes first, then the configured location for projects. If neither is known,
  // the field shows the default text.
  const shown = folder.path ?? location?.location
  const action = folder.choosing
    ? t('createDialog.opening')
    : folder.path
      ? t('createDialog.chooseAnother')
      : t('creator.chooseFolder')
  return (
    <Field label={t('creator.workspace')} hint={hint}>
      {({ id }) => (
        <div className="create-project-folder">
          <FolderIcon />
          <span title={shown ?? location?.storage}>
            {shown ?? t('settings.general.projectLocationDefault')}
          </span>
          {folder.path && (
            <Button size="sm" variant="ghost" disabled={disabled} onClick={folder.clear}>
              {t('common.clear')}
            </Button>
          )}
          <Button
            id={id}
            size="sm"
            aria-label={action} // names the button's action, not the field
            disabled={disabled || folder.choosing}
            onClick={folder.choose}
          >
            {action}
          </Button>
        </div>
      )}
    </Field>
  )
}

/** Runs the creation for as long as the dialog is there. */
function useCreation(onCreated: CreateProjectDialogProps['onCreated']) {
  // One instance lasts as long as the dialog, so a second try after an error goes through the same
  // object as the first.
  const [creation] = useState(() => new ProjectCreation())
  const [running, setRunning] = useState(false)
  const [error, setError] = useState<string>()
  const gone = useRef<AbortSignal>(undefined)
  // The controller is made inside the effect, so a component that is mounted again gets a fresh
  // signal and not one already aborted.
  useEffect(() => {
    const leaving = new AbortController()
    gone.current = leaving.signal
    return () => leaving.abort()
  }, [])

  const create = async (suits: boolean, plan: Parameters<ProjectCreation['run']>[0]) => {
    // Set by the effect above. That effect is declared before the one that creates at once, and
    // effects of a component run in order, so the signal is there even for an automatic start.
    const signal = gone.current!
    setRunning(true)
    setError(undefined)
    try {
      // Thrown inside the try, so plugins that do not suit the type end up in the same error
      // message as a failed request, and nothing is created.
      if (!suits) throw new Error(t('createDialog.incompatiblePlugins'))
      const created = await creation.run(plan, signal)
      if (created) onCreated(created.project, created.started) // the dialog stays busy until it is closed
    } catch (failure) {
      // Only a failure ends the busy state, which opens the form for another try.
      setError(errorText(failure))
      setRunning(false)
    }
  }
  return { running, error, run: (...plan: Parameters<typeof create>) => void create(...plan) }
}

/** The plugins that a message may name. */
function useMentionablePlugins() {
  const { data, error, reload } = useRead(
    ['mentionable-plugins'],
    async () => ((await getComposerCapabilities()) as ComposerCapabilities).plugins,
  )
  return { list: data, failed: error !== undefined, retry: () => void reload() }
}

/** The existing folder for the project, if there is one, and the type that it looks like. */
function useProjectFolder(initialPath?: string) {
  const [path, setPath] = useState(initialPath)
  // The path is part of the key, so each folder has its own answer. Nothing is read without a
  // path, which is why path! holds.
  const detection = useRead(['folder-type', path], () => detectFolderProjectType(path!), {
    enabled: Boolean(path),
  })
  const { run, busy: choosing, error } = useAction()
  const [owner, setOwner] = useState<ProjectRecord>()

  const choose = () =>
    run(async () => {
      // Cleared before the picker opens, so the notice about an earlier folder goes away even if
      // the user cancels.
      setOwner(undefined)
      const folder = await pickProjectFolder()
      // A folder that has an owner is not taken over: path keeps its former value. A cancelled
      // picker changes nothing either.
      if (folder && 'owner' in folder) setOwner(folder.owner)
      else if (folder) setPath(folder.path)
    })
  // Converted in the same way as the requested type, so that the two can be compared. The separate
  // detected flag says only that an answer has come.
  const type = detection.data?.type
  return {
    path,
    detected: detection.data !== undefined,
    detectedType: type && projectTypeForCreation(type),
    detectionError: detection.error,
    detectAgain: () => void detection.reload(),
    choosing,
    choose: () => void choose(),
    clear: () => setPath(undefined),
    owner,
    error,
  }
}
