/*
 * Lists the ways to connect a provider as rows of buttons, and reports the chosen method's type to
 * the caller. Labels arrive as English text from the service, so known patterns are taken apart
 * and rebuilt from translated strings, while others are shown as they came.
 */
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { SignInMethod } from '#shared/models/sign-in.ts'
import { t } from '../../../i18n/translate.ts'
import { ChevronRightIcon, CodeIcon, UserIcon } from '../../../ui/icons/icon-set.tsx'
import './texts.ts'
import '../texts.ts'

interface ConnectMethodListProps {
  provider: ProviderSummary
  disabled?: boolean
  onChoose: (method: SignInMethod) => void
}

export function ConnectMethodList({ provider, disabled, onChoose }: ConnectMethodListProps) {
  // The type serves as the React key and as the value reported, so a provider must not offer two
  // methods of the same type. A provider without methods gives an empty list.
  return provider.methods.map((method) => (
    <button
      key={method.type}
      type="button"
      className="settings-row is-link provider-method"
      disabled={disabled}
      onClick={() => onChoose(method.type)}
    >
      <span className="settings-row-icon">{method.type === 'oauth' ? <UserIcon /> : <CodeIcon />}</span>
      <span className="settings-row-text">
        <strong>{methodLabel(method)}</strong>
        <span>
          {method.type === 'oauth' ? oauthMethodHint(provider.id) : t('providers.connect.apiKeyHint')}
        </span>
      </span>
      <ChevronRightIcon />
    </button>
  ))
}

/** The "ChatGPT" of the label "Sign in with ChatGPT". */
export function signInName(label: string): string | undefined {
  // The match is case-sensitive and tied to the start of the label. A label of another form, or
  // one with nothing after "with ", gives undefined, and callers need their own fallback.
  return /^Sign in with (.+)/.exec(label)?.[1]
}

/** The service's labels are English; those of a known form are translated. */
function methodLabel({ type, label }: ProviderSummary['methods'][number]) {
  if (type === 'oauth') {
    const name = signInName(label)
    return name ? t('providers.connect.signInWith', { name }) : label
  }
  // The bare label needs its own test, because the pattern below wants a name and a space before
  // "API key".
  if (label === 'API key') return t('providers.apiKey')
  // "Acme API key" gives the name "Acme", which goes into the translated sentence. "Acme key" does
  // not match and is returned unchanged.
  const name = /^(.+) API key$/.exec(label)?.[1]
  return name ? t('providers.connect.providerApiKey', { name }) : label
}

/**
 * Two providers have hints of their own, chosen by id and not by label; the others share the
 * general one.
 */
function oauthMethodHint(providerId: string) {
  if (providerId === 'openai') return t('providers.connect.oauthHintOpenAI')
  return t(
    providerId === 'anthropic' ? 'providers.connect.oauthHintAnthropic' : 'providers.connect.oauthHint',
  )
}
