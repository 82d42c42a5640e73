/**
 * Runs in a published game before the game's own scripts. In the preview a game lies at the root of its server, and here
 * in a folder. An address means here what it would mean there, where "/levels/1.json" is the game's and nothing lies above
 * the root. Only the browser knows which texts are addresses, so they are changed where it takes them.
 *
 * `game`: its folder, as seen from this script; the names at the top of it; the base for which it was built; whether it
 * needs an import map, and makes styles with pictures; the addresses that were changed in its pages, with what had been
 * there; and the saved tuning, which no `fetch` can read when the page was opened without a server.
 */
export function findFilesInFolder(game) {
  const self = globalThis // a worker's file may have a `self` of its own
  // The game may replace any of these later.
  const { Blob, Map, Promise, Proxy, Reflect, Response, Set, String, URL, document, location } = self
  const folder = new URL(game.folder, document ? document.currentScript.src : location.href)
  const top = new URL('/', folder).pathname // with the drive, for a file on Windows
  const names = new Set(game.names)
  /** These would end an address in markup and styles. */
  const escaped = (address) => address.replace(/[()']/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)
  const home = escaped(folder.href)
  const homePaths = [folder.pathname, new URL(home).pathname]
  // A worker made of a blob has no folder of its own.
  const base = () => document?.baseURI ?? (location.protocol === 'blob:' ? folder : location.href)
  // Where the browser has resolved an address before, its root is any folder above the game.
  const roots = game.base === '/' ? [] : [game.base]
  for (let path = folder.pathname; path; path = path.replace(/[^/]*\/$/, '')) roots.push(path)

  const inFolder = (address) => {
    try {
      const text = String(address)
      if (/^\s*(?:#|data:|blob:|$)/i.test(text)) return address
      const { protocol, host, pathname, search, hash } = new URL(text, base())
      const isElsewhere = protocol !== folder.protocol || host !== folder.host
      if (isElsewhere || homePaths.some((path) => pathname.startsWith(path))) return address
      if (pathname === top || pathname === game.base) return home + search + hash
      for (const root of roots) {
        const path = pathname.startsWith(root) ? pathname.slice(root.length) : ''
        if (path && names.has(decodeURIComponent(path.split('/', 1)[0]))) return home + path + search + hash
      }
      return address
    } catch {
      return address // the browser says what is wrong with it
    }
  }
  /** Libraries also hand over objects, such as `TrustedHTML`. What needs no change stays as it is. */
  const changeText = (change) => (value) => {
    try {
      const text = String(value)
      const changed = change(text)
      return changed === text ? value : changed
    } catch {
      return value // megabytes in one tag are too much for a regular expression
    }
  }
  const inStyle = changeText((text) =>
    text.replace(/(\burl\(\s*(?!["']?data:)(["']?))(.*?)(?=\2\s*\))/gi, (all, before, _, address) => {
      const plain = address.replace(/\\(?=\W)/g, '') // Safari escapes slashes in variables
      const changed = inFolder(plain)
      if (changed === plain) return all
      return before + escaped(changed)
    }),
  )
  /** What the game reads back is what it has written. */
  const written = new Map(game.written)
  const isAddress = (name) => /^(?:src|srcset|poster|data|(?:xlink:)?href)$/i.test(name)
  const inAttribute = (name, value) => {
    if (!isAddress(name)) return value
    const isList = /^srcset$/i.test(name)
    const changed = isList ? changeText((list) => list.replace(/[^\s,]+/g, inFolder))(value) : inFolder(value)
    if (changed !== value) written.set(changed, String(value))
    return changed
  }
  // The address of a link may be a route of the game, which reads it when the link is clicked.
  const inMarkup = changeText((markup) =>
    markup.replace(/<(?!a\s)[a-z](?:"[^"]*"|'[^']*'|[^"'<>])*>/gi, (tag) => {
      if (!/\s(?:src|srcset|poster|data|(?:xlink:)?href)\s*=/i.test(tag)) return tag // as most are, in large markup
      return tag.replace(/(\s([^\s=>"']+)\s*=\s*)("[^"]*"|'[^']*'|[^\s"'>]+)/gi, (_, before, name, value) => {
        const [, quote, address] = /^(["']?)(.*?)\1$/s.exec(value)
        return before + quote + inAttribute(name, address) + quote
      })
    }),
  )
  const inSelector = changeText((selector) =>
    selector.replace(
      /\[\s*(src|poster|data|href)\s*(\^?=)\s*(["']?)(.*?)\3\s*\]/gi,
      (all, name, sign, _, address) => {
        const isMeant = (text) => (sign === '=' ? text === address : text.startsWith(address))
        const others = [...written].filter(([, text]) => isMeant(text))
        const selectors = others.map(([changed]) => `[${name}=${JSON.stringify(changed)}]`)
        return selectors.length > 0 ? `:is(${[all, ...selectors].join()})` : all
      },
    ),
  )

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
    replaceCall(owner, name, (values, run) => {
      if (place < values.length) values[place] = change(values[place])
      return run(values)
    })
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
    const pathOf = (address) => {
      try {
        return escaped(new URL(inFolder(address), document.baseURI).pathname)
      } catch {} // `fetch` says what is wrong with it
    }
    replaceCall(self, 'fetch', (values, run) => {
      const isTuning = pathOf(values[0]?.url ?? values[0]) === pathOf(folder.href + game.tuning.file)
      return isTuning ? Promise.resolve(new Response(game.tuning.text)) : run(values)
    })
  }

  // A worker made of a blob gets this script, too. One with a file of its own has it there.
  const blobs = new Map()
  const ownGame = { ...game, folder: folder.href, written: undefined }
  const script = `(${String(findFilesInFolder)})(${JSON.stringify(ownGame)});`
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
    const imports = Object.fromEntries(roots.map((root) => [root, folder.href]))
    const map = Object.assign(document.createElement('script'), { type: 'importmap' })
    map.textContent = JSON.stringify({ imports })
    document.currentScript.after(map)
  }
  const { Document, DocumentFragment, Element } = self
  for (const name of 'Image Media Video Source Track Script IFrame Embed Object Link Input'.split(' '))
    for (const attribute of ['src', 'srcset', 'poster', 'data', 'href'])
      changeProperty(self[`HTML${name}Element`], attribute, (value) => inAttribute(attribute, value))
  const isLink = ({ localName }) => /^a(?:rea)?$/i.test(localName)
  for (const name of ['setAttribute', 'setAttributeNS'])
    replaceCall(Element.prototype, name, (values, run, element) => {
      if (!isLink(element)) values.push(inAttribute(values.at(-2), values.pop()))
      run(values)
    })
  for (const name of ['setAttributeNode', 'setAttributeNodeNS'])
    replaceCall(Element.prototype, name, ([attribute, ...rest], run, element) => {
      if (attribute?.value && !isLink(element)) attribute.value = inAttribute(attribute.name, attribute.value)
      return run([attribute, ...rest])
    })
  changeProperty(self.SVGAnimatedString, 'baseVal', (value) => inAttribute('href', value))
  replaceCall(Element.prototype, 'getAttribute', (values, run, element) => {
    const value = run(values)
    const isWritten = isAddress(values[0]) && element.localName !== 'base' // a router counts its routes from there
    return isWritten ? (written.get(value) ?? value) : value
  })
  for (const type of [Document, DocumentFragment, Element])
    for (const name of ['querySelector', 'querySelectorAll', 'matches', 'closest'])
      changeValue(type.prototype, name, 0, inSelector)

  for (const name of ['innerHTML', 'outerHTML']) changeProperty(Element, name, inMarkup)
  changeProperty(self.ShadowRoot, 'innerHTML', inMarkup)
  changeValue(Element.prototype, 'insertAdjacentHTML', 1, inMarkup)
  changeValue(self.Range.prototype, 'createContextualFragment', 0, inMarkup)
  changeValue(self.DOMParser.prototype, 'parseFromString', 0, inMarkup)
  changeValue(Document.prototype, 'write', 0, inMarkup)

  if (game.makesStyles) {
    // Code makes styles in many ways. Their pictures load when the page is drawn, which is after this.
    const changeStyle = (node) => {
      if (node.localName === 'style') return node.childNodes.forEach(changeStyle)
      const isText = node.parentNode?.localName === 'style'
      const [owner, name] = isText ? [node, 'data'] : [node.style ?? {}, 'cssText']
      const changed = inStyle(owner[name])
      if (changed !== owner[name]) owner[name] = changed
    }
    const observer = new MutationObserver((records) => {
      for (const { type, target, addedNodes } of records) {
        if (type !== 'childList') changeStyle(target)
        for (const node of addedNodes) {
          changeStyle(node)
          node.querySelectorAll?.('style, [style*="url("]').forEach(changeStyle)
        }
      }
    })
    const observe = (root) => {
      const options = { subtree: true, childList: true, characterData: true, attributeFilter: ['style'] }
      observer.observe(root, options)
      return root
    }
    observe(document)
    replaceCall(Element.prototype, 'attachShadow', (values, run) => observe(run(values)))
    for (const name of ['insertRule', 'replace', 'replaceSync'])
      changeValue(self.CSSStyleSheet.prototype, name, 0, inStyle)
  }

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
  if (self.navigation) return
  // Older browsers tell of links and forms only. A game that follows them itself has prevented it by now.
  for (const [type, name] of Object.entries({ click: 'href', submit: 'action' }))
    self.addEventListener(type, (event) => {
      const element = event.composedPath()[0].closest?.(`a[${name}], form[${name}]`)
      const address = event.defaultPrevented ? null : element?.getAttribute(name)
      if (address !== inFolder(address)) element.setAttribute(name, inFolder(address))
    })
}
