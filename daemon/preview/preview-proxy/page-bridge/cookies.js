/** Shows the game only its own cookies. Their names begin with the prefix that the proxy also adds and removes. */
export function separateCookies() {
  const prefix = `brivalto-${location.port}-`
  const cookies = Object.getOwnPropertyDescriptor(Document.prototype, 'cookie')
  Object.defineProperty(Document.prototype, 'cookie', {
    configurable: true,
    enumerable: true,
    get() {
      const all = cookies.get.call(this).split('; ')
      const own = all.filter((cookie) => cookie.startsWith(prefix))
      return own.map((cookie) => cookie.slice(prefix.length)).join('; ')
    },
    set(cookie) {
      cookies.set.call(this, prefix + String(cookie).trimStart())
    },
  })
  delete window.cookieStore // it would show them all
}
