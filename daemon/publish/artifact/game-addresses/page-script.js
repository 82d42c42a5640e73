/**
 * Runs in a published game before the game's own scripts. In the preview a game lies at the root of its server, and here
 * in a folder, so an address such as "/levels/1.json" is looked for in that folder. Only the browser knows which texts
 * are addresses, so they are changed where it takes them.
 *
 * `game`: its folder, as seen from this script; the names at the top of it; the base for which it was built; whether it
 * needs an import map; and the saved tuning, which no `fetch` can read when the page was opened without a server.
 */
export function findFilesInFolder(game) {
  const self = globalThis // a worker's file may have a `self` of its own
  // The game may replace any of these later.
  const { Blob, Map, Promise, Proxy, Reflect, Response, Set, URL, document, location } = self
  const folder = new URL(game.folder, document ? document.currentScript.src : location.href)
  const names = new Set(game.names)
  // A worker made of a blob has no folder of its own.
  const base = () => document?.baseURI ?? (location.protocol === 'blob:' ? folder : location.href)

  const inFolder = (address) => {
    if (/^(?:#|data:|blob:|$)/.test(address)) return address
    try {
      const url = new URL(address, base())
      if (url.protocol !== folder.protocol || url.host !== folder.host) return address
      const path = url.pathname.replace(/^\/[a-z]:(?=\/)/i, '') // a file's drive, on Windows
      const hasBase = game.base !== '/' && path.startsWith(game.base)
      if (!hasBase && url.pathname.startsWith(folder.pathname)) return address
      const rest = path.slice(hasBase ? game.base.length : 1)
      const isOfGame = names.has(decodeURIComponent(rest.split('/', 1)[0]))
      return isOfGame ? folder.href + rest + url.search + url.hash : address
    } catch {
      return address // the browser says what is wrong with it
    }
  }
  const inStyle = (text) =>
    typeof text === 'string'
      ? text.replace(
          /(\burl\(\s*)(?!["']?data:)(["']|&quot;|)(.*?)(?=\2\s*\))/gi,
          (_, start, quote, address) => start + quote + inFolder(address),
        )
      : text
  const inAttribute = (name, value) => {
    if (/^style$/i.test(name)) return inStyle(value)
    if (/^srcset$/i.test(name)) return String(value).replace(/[^\s,]+/g, (part) => inFolder(part))
    return /^(?:src|poster|data|(?:xlink:)?href)$/i.test(name) ? inFolder(value) : value
  }
  // The address of a link may be a route of the game, which reads it when the link is clicked.
  // Svelte, Lit and Vue hand it over as `TrustedHTML`.
  const inMarkup = (markup) => {
    const changed = inStyle(String(markup)).replace(/<(?!a\s)[a-z](?:"[^"]*"|'[^']*'|[^"'>])*>/gi, (tag) =>
      tag.replace(
        /(\s(src|srcset|poster|data|(?:xlink:)?href|style)\s*=\s*)("[^"]*"|'[^']*'|[^\s"'>]+)/gi,
        (_, start, name, value) => {
          const [, quote, address] = /^(["']?)(.*?)\1$/s.exec(value)
          return start + quote + inAttribute(name, address) + quote
        },
      ),
    )
    return changed === String(markup) ? markup : changed
  }

  /** `run` calls what was there with other values. Frozen objects stay as they are. */
  const replaceCall = (owner, name, call) => {
    if (typeof owner?.[name] !== 'function') return
    const replaced = new Proxy(owner[name], {
      apply: (method, subject, values) => call(values, (own) => Reflect.apply(method, subject, own), subject),
      construct: (type, values, subclass) => call(values, (own) => Reflect.construct(type, own, subclass)),
    })
    Reflect.set(owner, name, replaced)
  }
  const changeValue = (owner, name, place, change) =>
    replaceCall(owner, name, (values, run) =>
      run(values.map((value, at) => (at === place ? change(value) : value))),
    )
  const changeProperty = (type, name, change) => {
    const property = type && Reflect.getOwnPropertyDescriptor(type.prototype, name)
    if (!property?.set) return
    const set = function (value) {
      Reflect.apply(property.set, this, [change(value)])
    }
    Reflect.defineProperty(type.prototype, name, { ...property, set })
  }

  for (const name of ['fetch', 'Request', 'Audio', 'open']) changeValue(self, name, 0, inFolder)
  replaceCall(self, 'importScripts', (addresses, run) => run(addresses.map(inFolder)))
  changeValue(self.XMLHttpRequest?.prototype, 'open', 1, inFolder)
  changeValue(self.Worklet?.prototype, 'addModule', 0, inFolder)
  changeValue(self, 'FontFace', 1, inStyle)
  if (game.tuning && location.protocol === 'file:') {
    const { pathname } = new URL(game.tuning.file, folder)
    replaceCall(self, 'fetch', (values, run) => {
      const url = new URL(inFolder(values[0]?.url ?? values[0]), document.baseURI)
      return url.pathname === pathname ? Promise.resolve(new Response(game.tuning.text)) : run(values)
    })
  }

  // A worker made of a blob gets this script, too. One with a file of its own has it there.
  const blobs = new Map()
  const script = `(${String(findFilesInFolder)})(${JSON.stringify({ ...game, folder: folder.href })});`
  replaceCall(URL, 'createObjectURL', (values, run) => {
    const address = run(values)
    if (values[0] instanceof Blob) blobs.set(address, { blob: values[0], run })
    return address
  })
  replaceCall(URL, 'revokeObjectURL', (values, run) => {
    blobs.delete(String(values[0]))
    run(values)
  })
  const inWorker = (address) => {
    const { blob, run } = blobs.get(String(address)) ?? {}
    return blob ? run([new Blob([script, blob], { type: blob.type })]) : inFolder(address)
  }
  for (const name of ['Worker', 'SharedWorker']) changeValue(self, name, 0, inWorker)
  if (!document) return

  // `import(address)` can't be replaced.
  if (game.mapsImports) {
    const imports = { '/': folder.href, [game.base]: folder.href, [folder.href]: folder.href }
    const map = Object.assign(document.createElement('script'), { type: 'importmap' })
    map.textContent = JSON.stringify({ imports })
    document.currentScript.after(map)
  }
  const { CSSStyleDeclaration, CSSStyleSheet, Element, HTMLElement } = self
  for (const name of 'Image Media Video Source Track Script IFrame Embed Object Link Input'.split(' '))
    for (const attribute of ['src', 'srcset', 'poster', 'data', 'href'])
      changeProperty(self[`HTML${name}Element`], attribute, (value) => inAttribute(attribute, value))
  for (const name of ['setAttribute', 'setAttributeNS'])
    replaceCall(Element.prototype, name, (values, run, element) => {
      const value = values.at(-1)
      const isLink = /^a(?:rea)?$/i.test(element.localName)
      run(isLink ? values : [...values.slice(0, -1), inAttribute(values.at(-2), value)])
    })
  for (const name of ['innerHTML', 'outerHTML']) changeProperty(Element, name, inMarkup)
  changeProperty(self.ShadowRoot, 'innerHTML', inMarkup)
  changeValue(Element.prototype, 'insertAdjacentHTML', 1, inMarkup)
  changeValue(document, 'write', 0, inMarkup)

  changeProperty(CSSStyleDeclaration, 'cssText', inStyle)
  changeValue(CSSStyleDeclaration.prototype, 'setProperty', 1, inStyle)
  changeValue(CSSStyleSheet.prototype, 'insertRule', 0, inStyle)
  // Bundlers put styles into the page in many ways. Their pictures load when the page is drawn.
  const styles = new MutationObserver((records) => {
    for (const { target, addedNodes } of records)
      for (const element of [target, ...addedNodes]) {
        const text = element.localName === 'style' ? element.textContent : ''
        const changed = inStyle(text)
        if (changed !== text) element.textContent = changed
      }
  })
  styles.observe(document.head, { childList: true, subtree: true })
  // Chromium has no setter for `style.backgroundImage`, so it is read before the page is drawn.
  const used = new Set()
  const changeUsed = () => {
    for (const style of used)
      for (const name of ['background-image', 'border-image-source', 'mask-image', 'cursor']) {
        const value = style.getPropertyValue(name)
        const changed = inStyle(value)
        if (changed !== value) style.setProperty(name, changed, style.getPropertyPriority(name))
      }
    used.clear()
  }
  const property = Reflect.getOwnPropertyDescriptor(HTMLElement.prototype, 'style')
  const get = function () {
    const style = Reflect.apply(property.get, this, [])
    if (used.size === 0) void Promise.resolve().then(changeUsed)
    used.add(style)
    return style
  }
  Reflect.defineProperty(HTMLElement.prototype, 'style', { ...property, get })

  // As `location = '/level2.html'` and links do.
  self.navigation?.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination
    const address = inFolder(url)
    if (sameDocument || address === url || !event.cancelable) return
    event.preventDefault()
    const download = event.downloadRequest
    if (typeof download === 'string')
      Object.assign(document.createElement('a'), { href: address, download }).click()
    else location[event.navigationType === 'replace' ? 'replace' : 'assign'](address)
  })
}
