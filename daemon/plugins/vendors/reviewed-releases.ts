/** A release of a vendor's official plugin that built-in settings may move to. */
export interface ReviewedRelease {
  /** The plugin, such as "brivalto/<vendor>". */
  id: string
  version: string
  /** The npm package under which it was published. */
  package: string
  /** The digest of the package's files, as the plugin index computes it. */
  digest: string
}

/** A setting of the build. Without an entry, a vendor stays with its built-in connection. */
export const REVIEWED_VENDOR_RELEASES: readonly ReviewedRelease[] = []
