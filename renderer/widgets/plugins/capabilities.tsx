import { t } from '../../i18n/translate.ts'
import {
  CodeIcon,
  CursorIcon,
  FileCodeIcon,
  FileTextIcon,
  GalleryIcon,
  GamepadIcon,
  GlobeIcon,
  HistoryIcon,
  KeyIcon,
  PasteIcon,
  ProcessorIcon,
  RobotIcon,
  SkillIcon,
  SparklesIcon,
} from '../../ui/icons/icon-set.tsx'
import type { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { Badge } from '../../ui/kit/marks.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import './capabilities.css'
import { plainText } from './plain-text.ts'
import './capability-texts.ts'

type Capability = [grant: string, icon: Icon, text: string]

const GROUPED_CAPABILITIES: Capability[] = [
  ['process:', CodeIcon, 'processes'],
  ['network:', GlobeIcon, 'network'],
  ['modules:', FileCodeIcon, 'modules'],
]

const CAPABILITY_TABLE: Capability[] = [
  ['native', ProcessorIcon, 'native'],
  ['project.files:write', FileTextIcon, 'filesWrite'],
  ['project.files:read', FileTextIcon, 'filesRead'],
  ['project.selection', CursorIcon, 'selection'],
  ['composer', PasteIcon, 'composer'],
  ['project.history', HistoryIcon, 'history'],
  ['project.usage', HistoryIcon, 'usage'],
  ['agent', RobotIcon, 'agent'],
  ['game', GamepadIcon, 'game'],
  ['sessions', RobotIcon, 'sessions'],
  ['models', SparklesIcon, 'models'],
  ['media', SkillIcon, 'media'],
  ['library', GalleryIcon, 'library'],
  ['secrets', KeyIcon, 'secrets'],
]

/** A plugin chooses what it tells a program to do, such as `node` to run a script of the package. */
const FULL_ACCESS = ['process:', 'native']

export interface CapabilityRow {
  key: string
  icon: Icon
  label: string
  grants: string[]
  /** A grouped row's grants, each without the common prefix. */
  items?: string[]
}

/** Full access comes first, native code before programs. A grant that this version doesn't know is shown as it is written. */
export function capabilityRows(asks: readonly string[]): CapabilityRow[] {
  const unique = [...new Set(asks)]
  const row = ([key, icon, text]: Capability, grants: string[]): CapabilityRow => ({
    key,
    icon,
    label: t(`pluginCapabilities.${text}`),
    grants,
  })
  const grouped = GROUPED_CAPABILITIES.map((capability) => {
    const [prefix] = capability
    const grants = unique.filter((grant) => grant.startsWith(prefix))
    return { ...row(capability, grants), items: grants.map((grant) => grant.slice(prefix.length)) }
  })
  const plain = CAPABILITY_TABLE.map((capability) =>
    row(
      capability,
      unique.filter((grant) => grant === capability[0]),
    ),
  )
  const known = [...grouped, ...plain].filter(({ grants }) => grants.length > 0)
  const covered = new Set(known.flatMap(({ grants }) => grants))
  const unknown = unique
    .filter((grant) => !covered.has(grant))
    .map((grant) => ({ key: grant, icon: KeyIcon, label: plainText(grant), grants: [grant] }))
  return [...known, ...unknown].sort((a, b) => FULL_ACCESS.indexOf(b.key) - FULL_ACCESS.indexOf(a.key))
}

interface PluginCapabilityListProps {
  capabilities: readonly string[]
  /** Those that the person hasn't allowed before. */
  newAsks?: readonly string[]
}

export function PluginCapabilityList({ capabilities, newAsks = [] }: PluginCapabilityListProps) {
  return (
    <ul className="plugin-capabilities">
      {capabilityRows(capabilities).map(({ key, icon: RowIcon, label, grants, items }) => (
        <li key={key} className={classes(FULL_ACCESS.includes(key) && 'is-danger')}>
          <RowIcon size={15} />
          <div>
            {label} {!items && newAsks.includes(key) && <Badge tone="outline">{t('pluginAdd.newAsk')}</Badge>}
            {items && (
              // A long list scrolls, so that it can't push the other rights out of sight; the keyboard must reach it.
              // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
              <div className="plugin-capability-items" role="group" aria-label={label} tabIndex={0}>
                {items.map((item, at) => {
                  const isNew = newAsks.includes(grants[at]!)
                  return (
                    <code
                      key={item}
                      className={classes(isNew && 'is-new')}
                      title={isNew ? t('pluginAdd.newAsk') : undefined}
                    >
                      {plainText(item)}
                      {isNew && <small> · {t('pluginAdd.newAsk')}</small>}
                    </code>
                  )
                })}
              </div>
            )}
          </div>
        </li>
      ))}
    </ul>
  )
}

export function FullAccessWarning({ asks }: { asks: readonly string[] }) {
  if (!asks.some((ask) => FULL_ACCESS.some((key) => ask.startsWith(key)))) return null
  return (
    <Alert tone="danger" title={t('projectPlugins.nativeWarning')}>
      {t('projectPlugins.nativeWarningHint')}
    </Alert>
  )
}

interface ConsentRequestProps {
  /** The plugin's. */
  name: string
  asks: readonly string[]
  disabled: boolean
  onAllow: () => void
}

/** What nobody has allowed yet stands above the button that allows it, such as the rights of a copy from elsewhere. */
export function ConsentRequest({ name, asks, disabled, onAllow }: ConsentRequestProps) {
  return (
    <div className="plugin-consent" role="group" aria-label={name}>
      {asks.length > 0 && (
        <>
          <strong>{t('projectPlugins.allowHereLets')}</strong>
          <PluginCapabilityList capabilities={asks} />
          <FullAccessWarning asks={asks} />
        </>
      )}
      <Button size="sm" disabled={disabled} onClick={onAllow}>
        {t('projectPlugins.allowHere')}
      </Button>
    </div>
  )
}
