/*
 * Decides whether an SVG may serve as an icon, by allowing known elements and attributes and
 * refusing the rest. The bytes are decoded and parsed strictly, then the document's top level, the
 * root's size and finally every element are checked in turn. Nothing is repaired or removed: the
 * first check that fails throws, and returning at all means that the file passed.
 */
import { DOMParser, Node, onWarningStopParsing, type Attr, type Element } from '@xmldom/xmldom'
import { PLUGIN_ICON_MAX_DIMENSION } from '#shared/plugins/plugin-package.ts'

const NOT_STATIC =
  'Use a static SVG icon with a viewBox, shapes, and presentation attributes; scripts, styles, and external resources are not supported'

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg'
const XLINK_NAMESPACE = 'http://www.w3.org/1999/xlink'
const MAX_ELEMENTS = 2048

/**
 * Names are compared with their case, as XML does, so "clippath" is refused. Adding a name here
 * admits it wherever it stands in the drawing.
 */
const ELEMENTS = new Set(
  `svg g path circle ellipse rect line polyline polygon defs clipPath mask linearGradient radialGradient stop symbol
  use title desc`.split(/\s+/),
)
/** Allowed with any value. */
const PLAIN_ATTRIBUTES = new Set(
  `id viewBox width height x y x1 y1 x2 y2 cx cy r rx ry fx fy fr d points transform opacity fill-opacity fill-rule
  stroke-width stroke-opacity stroke-linecap stroke-linejoin stroke-miterlimit stroke-dasharray stroke-dashoffset
  clip-rule clipPathUnits maskUnits maskContentUnits gradientUnits gradientTransform spreadMethod offset stop-opacity
  preserveAspectRatio vector-effect role aria-hidden aria-label`.split(/\s+/),
)

const LOCAL_REFERENCE = /^#[\w:.-]+$/
/**
 * Takes "red", "#fff", "rgb(0 0 0 / 50%)" and "url(#sky)". A `url()` must start with "#", so a
 * paint can't point outside the file.
 */
const PAINT = /^(?:[a-z]+|#[0-9a-f]{3,8}|(?:rgba?|hsla?)\([\d\s.,%+/-]*\)|url\(#[\w:.-]+\))$/i
const CLIP = /^(?:none|url\(#[\w:.-]+\))$/
/**
 * Takes "24", "24px" and ".5", but not "100%" or "2em". `parseFloat` would read "2em" as 2, so
 * units must be ruled out before it runs.
 */
const LENGTH = /^(?:\d+(?:\.\d+)?|\.\d+)(?:px)?$/

/** Lets only self-contained, static artwork through; throws a sentence for the person otherwise. */
export function validatePluginSvg(bytes: Uint8Array) {
  const document = parse(bytes)
  const root = document.documentElement
  check(root?.tagName === 'svg' && !document.doctype)
  for (const node of document.childNodes) {
    const isDeclaration = node.nodeType === Node.PROCESSING_INSTRUCTION_NODE && node.nodeName === 'xml'
    check(node === root || isInert(node) || (isDeclaration && node !== document.lastChild))
  }
  check(root.namespaceURI === SVG_NAMESPACE)
  checkSize(root)

  const elements = [root]
  // The list grows while it is walked, which visits the whole tree without recursion, so deep
  // nesting can't exhaust the stack.
  for (const element of elements) {
    check(element.namespaceURI === SVG_NAMESPACE && ELEMENTS.has(element.tagName))
    check([...element.attributes].every(isAllowed))
    const holdsText = element.tagName === 'title' || element.tagName === 'desc'
    for (const child of element.childNodes) {
      if (child.nodeType === Node.ELEMENT_NODE) elements.push(child as Element)
      else check(isInert(child) || (holdsText && isText(child)))
    }
    check(elements.length <= MAX_ELEMENTS)
  }
}

function parse(bytes: Uint8Array) {
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes)
    // Looks at the raw text, before the parser could expand an entity. A doctype is therefore
    // refused even inside a comment.
    check(text.trimStart().startsWith('<') && !/<!(?:DOCTYPE|ENTITY)/i.test(text))
    // This parser repairs what a browser would read differently, and says so only in a warning.
    return new DOMParser({ onError: onWarningStopParsing, locator: false }).parseFromString(text, 'text/xml')
  } catch (cause) {
    // Covers bytes that aren't UTF-8, the check above and whatever the parser reports, so the
    // person reads one message and the detail stays in `cause`.
    throw new Error(NOT_STATIC, { cause })
  }
}

function checkSize(root: Element) {
  const limit = `${PLUGIN_ICON_MAX_DIMENSION} × ${PLUGIN_ICON_MAX_DIMENSION}`
  const fits = (side: number) => side > 0 && side <= PLUGIN_ICON_MAX_DIMENSION
  // "0 0 24 24" and "0,0,24,24" both become four numbers. A missing viewBox gives an empty list,
  // which fails on its length.
  const viewBox = (root.getAttribute('viewBox')?.match(/[^\s,]+/g) ?? []).map(Number)
  check(viewBox.length === 4 && viewBox.every(Number.isFinite))
  // Only the last two numbers, width and height, are limited. The origin may be negative.
  check(viewBox.slice(2).every(fits), `SVG icon viewBox must be at most ${limit} units`)
  for (const length of [root.getAttribute('width'), root.getAttribute('height')]) {
    if (length === null) continue
    check(LENGTH.test(length))
    check(fits(Number.parseFloat(length)), `SVG icons must be at most ${limit} pixels`)
  }
}

function isAllowed({ name, value, namespaceURI }: Attr) {
  switch (name) {
    case 'xmlns':
      return value === SVG_NAMESPACE
    case 'xmlns:xlink':
      return value === XLINK_NAMESPACE
    case 'xlink:href':
      return namespaceURI === XLINK_NAMESPACE && LOCAL_REFERENCE.test(value)
    case 'href':
      return LOCAL_REFERENCE.test(value)
    case 'fill':
    case 'stroke':
    case 'stop-color':
      return PAINT.test(value)
    case 'clip-path':
    case 'mask':
      return CLIP.test(value)
    default:
      return PLAIN_ATTRIBUTES.has(name) // a name with a prefix, and so with a namespace, is never in it
  }
}

/** A comment, or white space. */
function isInert(node: Node) {
  return node.nodeType === Node.COMMENT_NODE || (isText(node) && !node.nodeValue?.trim())
}

function isText({ nodeType }: Node) {
  // CDATA counts as text, so it can't carry content past the checks outside `title` and `desc`.
  return nodeType === Node.TEXT_NODE || nodeType === Node.CDATA_SECTION_NODE
}

function check(holds: boolean, message = NOT_STATIC): asserts holds {
  if (!holds) throw new Error(message)
}
