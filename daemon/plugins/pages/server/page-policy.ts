import { PLUGIN_UI_MAJORS, PLUGIN_UI_PREVIEW_MAJORS } from '#shared/plugins/pages/component-versions.ts'
import type { PagePackage } from './served-files.ts'

interface Setting {
  /** The page server's origin. */
  url: string
  frameAncestors: readonly string[]
  /** The module token in the page's address, when it is this plugin's. */
  token: string | undefined
}

/** The Content-Security-Policy of a package's files: its own files and the SDK, and no other network. */
export function pagePolicy({ base, manifest }: PagePackage, { url, frameAncestors, token }: Setting): string {
  const own = url + base
  const majors = PLUGIN_UI_MAJORS.filter(
    (major) => manifest.ui?.preview || !PLUGIN_UI_PREVIEW_MAJORS.has(major),
  )
  const scripts = [
    own,
    ...(token ? [`${url}/_modules/${token}/`] : []),
    `${url}/_brivalto/plugin-ui.js`,
    ...majors.map((major) => `${url}/_brivalto/ui/${major}/`),
  ]
  return [
    "default-src 'none'",
    `script-src ${scripts.join(' ')}`,
    `style-src ${own} ${url}/_brivalto/plugin-ui.css 'unsafe-inline'`,
    `img-src ${own} data: blob:`,
    `media-src ${own} blob:`,
    `font-src ${own}`,
    `connect-src ${own}`,
    "form-action 'none'",
    "base-uri 'none'",
    `frame-ancestors ${frameAncestors.join(' ') || "'none'"}`,
  ].join('; ')
}
