import type { ClientIdentity } from '@earendil-works/pi-ai'
import packageInfo from '../../../package.json' with { type: 'json' }

/** How model providers know the application. Rankings tell it by the address, so that never changes. */
export const CLIENT_IDENTITY = {
  userAgent: { custom: `Brivalto/${packageInfo.version}` },
  attribution: {
    name: 'Brivalto',
    url: 'https://brivalto.example/',
    categories: ['game', 'native-app-builder'],
  },
} satisfies ClientIdentity
