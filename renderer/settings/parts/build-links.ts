const { VITE_SITE_URL, VITE_REPOSITORY_URL, VITE_ACCOUNT_SITE_URL } = import.meta.env

/** The product's own web pages. None has a default: what leads to an address that the build lacks isn't drawn. */
export const BUILD_LINKS = {
  site: below(VITE_SITE_URL, ''),
  repository: below(VITE_REPOSITORY_URL, ''),
  issues: below(VITE_REPOSITORY_URL, '/issues'),
  releases: below(VITE_REPOSITORY_URL, '/releases'),
  signInMethods: below(VITE_ACCOUNT_SITE_URL, '/?open=sign-in-methods'),
  billing: below(VITE_ACCOUNT_SITE_URL, '/account/billing'),
}

/** An address as it is shown: without its scheme. */
export function shortAddress(url: string): string {
  return url.replace(/^https?:\/\//, '')
}

function below(root: string | undefined, path: string) {
  return root ? root.replace(/\/+$/, '') + path : undefined
}
