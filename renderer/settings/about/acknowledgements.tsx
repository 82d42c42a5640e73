import { t } from '../../i18n/translate.ts'
import { ExternalLinkIcon } from '../../ui/icons/icon-set.tsx'
import { shortAddress } from '../parts/build-links.ts'
import { SettingsGroup, SettingsRow } from '../parts/settings-layout.tsx'
import { IconLink } from './icon-link.tsx'
import './texts.ts'

const OFL = 'SIL Open Font License 1.1'

/** The outside icons, logos and fonts that the interface ships. */
const ACKNOWLEDGEMENTS = [
  { name: 'lucide', licence: 'ISC', url: 'https://lucide.dev' },
  { name: 'lobeIcons', licence: 'MIT', url: 'https://github.com/lobehub/lobe-icons' },
  { name: 'simpleIcons', licence: 'CC0 1.0', url: 'https://simpleicons.org' },
  { name: 'octicons', licence: 'MIT', url: 'https://github.com/primer/octicons' },
  { name: 'figtree', licence: OFL, url: 'https://github.com/erikdkennedy/figtree' },
  { name: 'geistMono', licence: OFL, url: 'https://github.com/vercel/geist-font' },
  { name: 'literata', licence: OFL, url: 'https://github.com/googlefonts/literata' },
]

export function Acknowledgements() {
  return (
    <SettingsGroup title={t('settings.about.acknowledgements')}>
      {ACKNOWLEDGEMENTS.map(({ name, licence, url }) => {
        const title = t(`settings.about.credits.${name}`)
        return (
          <SettingsRow key={name} title={title} description={licence}>
            <IconLink
              url={url}
              label={t('settings.about.openCredit', { name: title })}
              tooltip={shortAddress(url)}
              placement="top"
            >
              <ExternalLinkIcon size="sm" />
            </IconLink>
          </SettingsRow>
        )
      })}
    </SettingsGroup>
  )
}
