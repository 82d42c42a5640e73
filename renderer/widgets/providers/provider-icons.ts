import { useEffect, useState } from 'react'
import { blobUrl } from '../../client/blob-url.ts'
import { MODELS_CHANGED_EVENT } from '../../client/models-changed.ts'
import { getPluginAgentIcon, getPluginProviderIcon } from '../../client/requests/plugins.ts'

interface CachedIcon {
  result: Promise<string | undefined>
  url?: string
  users: number
  /** Removed from the cache after the models changed, but kept alive for its current users. */
  evicted: boolean
}

const icons = new Map<string, CachedIcon>()
let following = false

/** The icon that a plugin declares for its provider or agent, if it has one. */
export function useProviderIconUrl(
  provider: string | undefined,
  revision = '',
): { pending: boolean; url?: string } {
  const key = provider && `${provider}\n${revision}`
  const [shown, setShown] = useState<{ key: string; url?: string }>()
  useEffect(() => {
    if (!provider || !key) return
    const icon = icons.get(key) ?? readIcon(key, provider)
    icon.users += 1
    let mounted = true
    void icon.result.then((url) => mounted && setShown({ key, url }))
    return () => {
      mounted = false
      icon.users -= 1
      releaseUnused(icon)
    }
  }, [provider, key])
  if (!key) return { pending: false }
  return shown?.key === key ? { pending: false, url: shown.url } : { pending: true }
}

function readIcon(key: string, provider: string) {
  if (!following) window.addEventListener(MODELS_CHANGED_EVENT, evictAll)
  following = true

  const read = provider.startsWith('agent.') ? getPluginAgentIcon : getPluginProviderIcon
  const icon: CachedIcon = {
    users: 0,
    evicted: false,
    result: read(provider)
      .then(blobUrl)
      .then(
        (url) => {
          icon.url = url
          releaseUnused(icon)
          return icon.url
        },
        () => undefined, // the letter shows instead
      ),
  }
  icons.set(key, icon)
  return icon
}

function evictAll() {
  for (const icon of icons.values()) {
    icon.evicted = true
    releaseUnused(icon)
  }
  icons.clear()
}

function releaseUnused({ url, users, evicted }: CachedIcon) {
  if (url && evicted && users === 0) URL.revokeObjectURL(url)
}
