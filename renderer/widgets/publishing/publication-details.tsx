import { useEffect, useEffectEvent, useId, useRef, useState } from 'react'
import {
  gameShareUrl,
  hasGamePage,
  LOCAL_ID_PREFIX,
  readableUrl,
  withRename,
  type PageRename,
  type PublicationRecord,
} from '#shared/publish/publish-v1.ts'
import { getCommunityDeploymentCover, listMyCommunityGames } from '../../client/requests/community.ts'
import { useRead } from '../../client/use-read.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { communityGameRoute } from '../../navigation/hash-routes.ts'
import { useCopied } from '../../ui/behavior/use-copied.ts'
import {
  CheckCircleIcon,
  CheckIcon,
  CopyIcon,
  EditIcon,
  ExternalLinkIcon,
  InfoIcon,
  UploadIcon,
} from '../../ui/icons/icon-set.tsx'
import { useBlobUrl } from '../../ui/images/use-blob-url.ts'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { TextInput } from '../../ui/kit/fields.tsx'
import { safeGameUrl } from './game-url.ts'
import { GamePageNameEditor } from './page-name-editor.tsx'
import './texts.ts'

/** What the dialog needs of the person's account; `useAuth()` fits. */
export interface OwnerAccount {
  state: { status: 'loading' | 'signed-out' | 'signed-in' }
  currentAccessToken: () => Promise<string | undefined>
  requestAccessToken: () => Promise<string | undefined>
}

interface PublicationDetailsProps {
  publication: PublicationRecord
  /** The project's name, for a publication without a title. */
  name: string
  account: OwnerAccount | undefined
  justPublished: boolean
  coverAccessToken?: string
  profileUrl?: string
  onClose: () => void
  onUpdate: () => void
  onRenamed?: (rename: PageRename) => void
}

export function PublicationDetails({
  publication: given,
  name,
  account,
  justPublished,
  coverAccessToken,
  profileUrl,
  onClose,
  onUpdate,
  onRenamed,
}: PublicationDetailsProps) {
  // A new page name shows at once, until the caller passes a newer publication.
  const [copy, setCopy] = useState<{ of: PublicationRecord; renamed: PublicationRecord }>()
  const publication = copy?.of === given ? copy.renamed : given
  const [nameEditor, setNameEditor] = useState<'unused' | 'open' | 'closed'>('unused')
  const { gameId } = publication
  const isLocal = gameId.startsWith(LOCAL_ID_PREFIX)
  const hasPage = hasGamePage(publication)
  const signedIn = account?.state.status === 'signed-in'

  const takeName = (rename: PageRename) => {
    setCopy({ of: given, renamed: withRename(publication, rename) })
    onRenamed?.(rename)
  }
  usePageBackfill(gameId, signedIn && !hasPage && !isLocal ? account : undefined, takeName)

  return (
    <div className="publish-view">
      <PublishedCover publication={publication} accessToken={coverAccessToken} />
      <div className="publish-summary">
        <h3>{publication.title || name}</h3>
        {justPublished && (
          <p className="publish-success" role="status">
            <CheckCircleIcon size="sm" />
            {t('publish.success')}
          </p>
        )}
        <p className="publish-note">
          {t('publish.lastPublished')} · {formatPublishTime(publication.publishedAt)}
        </p>
      </div>
      {isLocal && <LocalDebugNotice />}
      {account && nameEditor === 'open' ? (
        <GamePageNameEditor
          publication={publication}
          signedIn={signedIn}
          requestAccessToken={account.requestAccessToken}
          onCancel={() => setNameEditor('closed')}
          onRenamed={(rename) => {
            setNameEditor('closed')
            takeName(rename)
          }}
        />
      ) : (
        <GameLink
          url={gameShareUrl(publication)}
          takesFocus={nameEditor === 'closed'}
          onRename={account && hasPage && !isLocal ? () => setNameEditor('open') : undefined}
        />
      )}
      <div className="publish-row">
        <a
          className="ui-button ui-button-secondary ui-button-sm"
          href={profileUrl ?? communityGameRoute(gameId)}
          onClick={onClose}
        >
          {t(profileUrl ? 'community.viewOnProfile' : 'publish.viewInCommunity')}
        </a>
        <Button size="sm" icon={<UploadIcon size="sm" />} onClick={onUpdate}>
          {t('publish.update')}
        </Button>
      </div>
    </div>
  )
}

export function LocalDebugNotice() {
  return (
    <p className="publish-note publish-debug-notice">
      <InfoIcon size="sm" />
      {t('publish.localDebug')}
    </p>
  )
}

export function formatPublishTime(time: string): string {
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) return t('publish.unknownTime')
  return date.toLocaleString(currentLanguage, { dateStyle: 'medium', timeStyle: 'short' })
}

/** Looks up the page of a game that was published before games had pages. Does nothing without `account`. */
function usePageBackfill(
  gameId: string,
  account: OwnerAccount | undefined,
  onFound: (page: PageRename) => void,
) {
  const enabled = account !== undefined
  const { data: page } = useRead(
    ['publication-page', gameId],
    async () => {
      const token = await account?.currentAccessToken()
      const game = token
        ? (await listMyCommunityGames(token)).games.find(({ id }) => id === gameId)
        : undefined
      return game?.name ? { gameId, name: game.name, pageUrl: game.pageUrl } : null
    },
    { enabled },
  )
  const found = useEffectEvent(onFound)
  useEffect(() => {
    if (enabled && page) found(page)
  }, [enabled, page])
}

function PublishedCover({
  publication,
  accessToken,
}: {
  publication: PublicationRecord
  accessToken?: string
}) {
  const { gameId, deploymentId } = publication
  const { data } = useRead(
    ['published-cover', gameId, deploymentId, accessToken],
    async () => (await getCommunityDeploymentCover(gameId, deploymentId, accessToken)) ?? null,
  )
  const url = useBlobUrl(data)
  return (
    <div className="publish-cover">
      {url ? <img src={url} alt={t('publish.gameCover')} /> : <CheckIcon size={40} />}
    </div>
  )
}

interface GameLinkProps {
  url: string
  /** The name editor has just closed, and the focus would be lost. */
  takesFocus: boolean
  onRename: (() => void) | undefined
}

function GameLink({ url, takesFocus, onRename }: GameLinkProps) {
  const id = useId()
  const { copiedId, failedId, copy } = useCopied()
  const isCopied = copiedId === url
  const openUrl = safeGameUrl(url)
  const renameButton = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (takesFocus) renameButton.current?.focus()
  }, [takesFocus])
  return (
    <div className="publish-section">
      <label className="ui-field-label" htmlFor={id}>
        {t('community.link')}
      </label>
      <div className="publish-link">
        <TextInput id={id} readOnly value={readableUrl(url)} onFocus={({ target }) => target.select()} />
        {onRename && (
          <IconButton label={t('publish.changeName')} ref={renameButton} onClick={onRename}>
            <EditIcon />
          </IconButton>
        )}
        <IconButton
          label={t('publish.copyLink')}
          title={t(isCopied ? 'publish.linkCopied' : 'publish.copyLink')}
          onClick={() => copy(url)}
        >
          {isCopied ? <CheckIcon /> : <CopyIcon />}
        </IconButton>
        {openUrl && (
          <a
            className="ui-icon-button ui-icon-button-md"
            href={openUrl}
            target="_blank"
            rel="noopener noreferrer"
            aria-label={t('publish.openGame')}
            title={t('publish.openGame')}
          >
            <ExternalLinkIcon />
          </a>
        )}
      </div>
      {failedId === url ? (
        <p className="publish-status is-error" role="alert">
          {t('publish.copyFailed')}
        </p>
      ) : (
        <p className="publish-status" role="status">
          {isCopied && t('publish.linkCopied')}
        </p>
      )}
    </div>
  )
}
