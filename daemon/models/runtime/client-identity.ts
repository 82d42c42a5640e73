import type { ClientIdentity } from '@earendil-works/pi-ai'
import packageInfo from '../../../package.json' with { type: 'json' }

/** How the application identifies itself to model providers. Their rankings key on the URL, so it must never change. */
export const CLIENT_IDENTITY = {
  userAgent: { custom: `Brivalto/${packageInfo.version}` },
  attribution: {
    name: 'Brivalto',
    url: 'https://brivalto.example/',
    categories: ['game', 'native-app-builder'],
  },
} satisfies ClientIdentity
