const ERROR_KINDS = [
  ['offline', /ERR_(INTERNET_DISCONNECTED|NETWORK_CHANGED)/],
  ['notFound', /ERR_(NAME_NOT_RESOLVED|ADDRESS_UNREACHABLE|NAME_RESOLUTION_FAILED)/],
  ['refused', /ERR_(CONNECTION_(REFUSED|RESET|CLOSED|FAILED)|EMPTY_RESPONSE)/],
  ['timeout', /TIMED_OUT/],
  ['insecure', /ERR_(CERT|SSL)_/],
] as const

/** Why an address didn't load, from the browser's error text. */
export function browserErrorKind(error: string) {
  return ERROR_KINDS.find(([, pattern]) => pattern.test(error))?.[0] ?? 'other'
}

export function hostOf(url: string): string {
  return URL.parse(url)?.host ?? ''
}
