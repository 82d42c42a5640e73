interface UserAvatarProps {
  name: string
  avatarUrl?: string
  className?: string
}

/** The picture of a signed-in person, or the initials. */
export function UserAvatar({ name, avatarUrl, className }: UserAvatarProps) {
  if (avatarUrl) return <img className={className} src={avatarUrl} alt="" referrerPolicy="no-referrer" />
  return (
    <span className={className} aria-hidden>
      {userInitials(name)}
    </span>
  )
}

export function userInitials(name: string): string {
  const words = name.split(/\s+/).filter(Boolean).slice(0, 2)
  return (
    words
      .map((word) => Array.from(word)[0])
      .join('')
      .toUpperCase() || 'BV'
  )
}
