import { useState } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { CommunityGame } from '#shared/publish/community.ts'
import {
  publicationOf,
  withRename,
  type PageRename,
  type PublicationRecord,
} from '#shared/publish/publish-v1.ts'
import type { GameMetadata } from '#shared/publish/published-game.ts'
import { listProjects } from '../../../client/requests/projects.ts'
import { publishProject } from '../../../client/requests/publishing.ts'
import { useRead } from '../../../client/use-read.ts'
import { useReadyGeneration } from '../../../client/use-runtime-state.ts'
import { t } from '../../../i18n/translate.ts'
import { creatorRoute, projectRoute } from '../../../navigation/hash-routes.ts'
import { useAuth } from '../../../shell/account/auth-context.ts'
import { EditIcon, FolderOpenIcon, MoreIcon, TrashIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { PopoverMenu } from '../../../ui/overlays/menu.tsx'
import { PublishDialog } from '../../../widgets/publishing/publish-dialog.tsx'
import { keepDetails, writtenDetails } from '../../../widgets/publishing/written-details.ts'
import type { OnGameChange } from '../like-counter.tsx'
import '../texts.ts'
import { useTokenRequest } from '../use-community.ts'
import { EditGameDialog } from './edit-dialog.tsx'
import { UnpublishDialog } from './unpublish-dialog.tsx'

interface OwnerActionsProps {
  game: CommunityGame
  size?: 'sm' | 'md'
  /** For the cover of a game that isn't listed. */
  accessToken: string | undefined
  onChange: OnGameChange
  onUnpublished: () => void
}

type OpenDialog =
  | { name: 'edit' | 'unpublish' }
  | { name: 'publish'; project: ProjectRecord; edited: GameMetadata }

/** A restart of the service closes its dialogs and forgets the project. */
export function CommunityGameOwnerActions(props: OwnerActionsProps) {
  return <OwnerMenu key={`${useReadyGeneration()} ${props.game.id}`} {...props} />
}

function OwnerMenu({ game, size, accessToken, onChange, onUnpublished }: OwnerActionsProps) {
  const [wasOpened, setOpened] = useState(false)
  const [dialog, setDialog] = useState<OpenDialog>()
  const close = () => setDialog(undefined)
  const { data: project, loading } = useRead(
    ['community-game-project', game.id],
    async () => (await listProjects()).find(({ publication }) => publication?.gameId === game.id) ?? null,
    { enabled: wasOpened },
  )
  /** Keeps what the game is called there for the next time, unless it only has the project's name. */
  const leave = () => {
    const { title, description } = game
    if (project) {
      const named = title !== project.name && { title }
      keepDetails({ id: project.id }, { ...named, description, ...writtenDetails(project) })
    }
    onUnpublished()
  }
  const openProject = project && {
    label: t('community.openProject'),
    icon: <FolderOpenIcon />,
    onSelect: () => window.location.assign(projectRoute(project.id)),
  }
  return (
    <>
      <PopoverMenu
        placement="bottom-end"
        items={[
          { label: t('community.editGame'), icon: <EditIcon />, onSelect: () => setDialog({ name: 'edit' }) },
          ...(openProject ? [openProject] : []),
          'separator',
          {
            label: t('community.unpublish'),
            icon: <TrashIcon />,
            danger: true,
            onSelect: () => setDialog({ name: 'unpublish' }),
          },
        ]}
        trigger={(props) => (
          <IconButton
            {...props}
            size={size}
            label={t('community.moreActions')}
            onClick={(event) => {
              setOpened(true)
              props.onClick(event)
            }}
          >
            <MoreIcon />
          </IconButton>
        )}
      />
      {dialog?.name === 'edit' && (
        <EditGameDialog
          game={game}
          project={loading ? undefined : (project ?? null)}
          onSaved={(details) => onChange(game.id, details)}
          onRepublish={(found, edited) => setDialog({ name: 'publish', project: found, edited })}
          onClose={close}
        />
      )}
      {dialog?.name === 'unpublish' && <UnpublishDialog game={game} onUnpublished={leave} onClose={close} />}
      {dialog?.name === 'publish' && (
        <RepublishDialog
          game={game}
          project={dialog.project}
          edited={dialog.edited}
          accessToken={accessToken}
          onChange={onChange}
          onClose={close}
        />
      )}
    </>
  )
}

interface RepublishDialogProps extends Pick<OwnerActionsProps, 'game' | 'accessToken' | 'onChange'> {
  project: ProjectRecord
  edited: GameMetadata
  onClose: () => void
}

function RepublishDialog({ game, project, edited, accessToken, onChange, onClose }: RepublishDialogProps) {
  const account = useAuth()
  const requestToken = useTokenRequest()
  const [publication, setPublication] = useState<PublicationRecord>({ ...project.publication!, ...edited })
  const [justPublished, setJustPublished] = useState(false)

  const publish = async (metadata: GameMetadata) => {
    const token = await requestToken()
    if (!token) return false
    const { game: published, deployment } = await publishProject(project.id, token, metadata)
    const next = publicationOf(published)
    const { gameId, ...fields } = next
    setPublication(next)
    onChange(gameId, { ...fields, coverUrl: deployment.coverUrl })
    setJustPublished(true)
    return true
  }
  const rename = (renamed: PageRename) => {
    setPublication((before) => withRename(before, renamed))
    onChange(renamed.gameId, { name: renamed.name, pageUrl: renamed.pageUrl })
  }
  return (
    <PublishDialog
      initialEditing
      project={{ ...project, publication }}
      account={account}
      publishing={false} // only the dialog itself starts a publish here, and it is busy until that ends
      justPublished={justPublished}
      coverAccessToken={accessToken}
      profileUrl={creatorRoute(game.author.id)}
      onClose={onClose}
      onPublish={publish}
      onRenamed={rename}
    />
  )
}
