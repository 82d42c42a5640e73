/*
 * Shows a community author as a link to their profile, made of a picture and a name.
 * `CreatorAvatar` can also be used without the link.
 */
import { useState } from 'react'
import type { CommunityAuthor } from '#shared/publish/community.ts'
import { t } from '../../i18n/translate.ts'
import { creatorRoute } from '../../navigation/hash-routes.ts'
import { UserAvatar } from '../../ui/kit/user-avatar.tsx'
import './cards.css'
import { isHttpsAddress } from './formats.ts'
import './texts.ts'

export function CreatorLink({ author, size = 'sm' }: { author: CommunityAuthor; size?: 'sm' | 'md' }) {
  const { id, displayName, avatarUrl } = author
  // `bdi` keeps a right-to-left name from reordering the text around it.
  return (
    <a
      className={`community-creator community-creator-${size}`}
      href={creatorRoute(id)}
      aria-label={t('community.viewProfile', { name: displayName })}
    >
      <CreatorAvatar name={displayName} avatarUrl={avatarUrl} />
      <bdi>{displayName}</bdi>
    </a>
  )
}

/** Falls back to the initials for a picture that isn't HTTPS or doesn't load. */
export function CreatorAvatar({ name, avatarUrl }: { name: string; avatarUrl?: string }) {
  // Remembers the address that failed instead of a flag, so a changed picture is tried again.
  const [brokenUrl, setBrokenUrl] = useState<string>()
  const isShown = isHttpsAddress(avatarUrl) && avatarUrl !== brokenUrl
  // React passes an image's error on to parent elements, so the wrapper can catch it.
  return (
    <span className="community-avatar" aria-hidden onError={() => setBrokenUrl(avatarUrl)}>
      <UserAvatar name={name} avatarUrl={isShown ? avatarUrl : undefined} />
    </span>
  )
}
