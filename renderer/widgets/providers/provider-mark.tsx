import { useProviderIconUrl } from './provider-icons.ts'
import './provider-mark.css'
import { PROVIDER_MARKS } from './provider-marks.ts'

interface ProviderMarkProps {
  /** A provider's or coding agent's id. */
  provider?: string
  name?: string
  size?: number
}

/** The small sign of who makes a model: a known logo, a plugin's icon, or the first letter. */
export function ProviderMark({ provider, name, size = 14 }: ProviderMarkProps) {
  const fromPlugin = provider !== undefined && /^(?:plugin|agent)\./.test(provider)
  const { pending, url } = useProviderIconUrl(fromPlugin ? provider : undefined)
  const box = { width: size, height: size }
  const mark = PROVIDER_MARKS.get(provider ?? '') ?? (url && { src: url, tone: 'color' })
  if (mark)
    return <img className={`provider-mark is-${mark.tone}`} src={mark.src} style={box} alt="" aria-hidden />
  if (pending) return <span className="provider-mark" style={box} />

  const [initial] = name?.trim() || provider || ''
  if (!initial) return null
  return (
    <span
      className="provider-mark is-initial"
      style={{ ...box, fontSize: Math.round(size * 0.62) }}
      aria-hidden
    >
      {initial.toUpperCase()}
    </span>
  )
}

export function ModelProviderMark({ model }: { model: { provider: string; providerName?: string } }) {
  return <ProviderMark provider={model.provider} name={model.providerName} size={12} />
}
