// The service of a build that has reviewed these releases of vendors' plugins, and trusts this market key.
import { MARKET_RELEASE_KEYS } from '../../daemon/plugins/market/releases/release-keys.ts'
import { REVIEWED_VENDOR_RELEASES } from '../../daemon/plugins/vendors/reviewed-releases.ts'

const { releases, keys } = JSON.parse(process.env.TEST_BUILD!)
Object.assign(REVIEWED_VENDOR_RELEASES, releases)
Object.assign(MARKET_RELEASE_KEYS, keys)
await import('../../daemon/server.ts')
