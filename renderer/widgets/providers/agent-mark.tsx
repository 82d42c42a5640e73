import { TerminalIcon } from '../../ui/icons/icon-set.tsx'
import { useProviderIconUrl } from './provider-icons.ts'
import './provider-mark.css'
import { PROVIDER_MARKS } from './provider-marks.ts'

interface AgentMarkProps {
  id: string
  /** Present when a plugin's agent has an icon of its own. */
  iconRevision?: string
  size?: number
}

/** A coding agent's logo, its plugin's icon, or a generic one. */
export function AgentMark({ id, iconRevision, size = 22 }: AgentMarkProps) {
  const { pending, url } = useProviderIconUrl(iconRevision === undefined ? undefined : id, iconRevision)
  const box = { width: size, height: size }
  const mark = PROVIDER_MARKS.get(id) ?? (url && { src: url, tone: 'color' })
  if (mark)
    return <img className={`provider-mark is-${mark.tone}`} src={mark.src} style={box} alt="" aria-hidden />
  return pending ? <span className="provider-mark" style={box} /> : <TerminalIcon size="lg" />
}
