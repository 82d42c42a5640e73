/** A release of a vendor's official plugin that built-in settings may move to. */
export interface ReviewedRelease {
  /** The plugin, such as "brivalto/<vendor>". */
  id: string
  version: string
  /** The npm package under which it was published. */
  package: string
  /** Of the package's files, as the plugin index works it out. */
  digest: string
}

/** A setting of the build. Without an entry, a vendor stays with its built-in connection. */
export const REVIEWED_VENDOR_RELEASES: readonly ReviewedRelease[] = []
