import { parse, type DefaultTreeAdapterTypes as Tree } from 'parse5'
import { isBrowserUrl } from '#shared/core/browser-url.ts'

const LEFT_OUT = new Set([
  'script',
  'style',
  'noscript',
  'template',
  'nav',
  'footer',
  'header',
  'iframe',
  'svg',
])
const OWN_LINE = /^(?:p|div|section|article|main|li|ul|ol|pre|blockquote|h[1-6]|tr|br)$/

/** What a person would read on a page, with the targets of its links. */
export function pageText({ html, url }: { html: string; url: string }): { title?: string; text: string } {
  const document = parse(html)
  const title = find(document, 'title')
  const titleText = title && rawText(title).replace(/\s+/g, ' ').trim()
  const root = find(document, 'main') ?? find(document, 'article') ?? find(document, 'body') ?? document
  const text = nodeText(root, url)
    .replace(/[ \t]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  return { ...(titleText && { title: titleText }), text }
}

function nodeText(node: Tree.Node, url: string): string {
  if (node.nodeName === '#text') return (node as Tree.TextNode).value
  if (!('childNodes' in node)) return ''
  const text = () => node.childNodes.map((child) => nodeText(child, url)).join('')
  if (!('tagName' in node)) return text()

  const { tagName } = node
  if (LEFT_OUT.has(tagName) || isHidden(node)) return ''
  if (tagName === 'a') return linkText(node, text(), url)
  if (OWN_LINE.test(tagName)) return `\n${text()}\n`
  return tagName === 'td' || tagName === 'th' ? `${text()}\t` : text()
}

function linkText(link: Tree.Element, text: string, url: string) {
  const label = text.trim()
  const target = URL.parse(attribute(link, 'href') ?? '', url)?.href
  const hasTarget = attribute(link, 'href') !== undefined && target !== undefined && isBrowserUrl(target)
  return label && hasTarget ? `${label} (${target})` : text
}

function isHidden(element: Tree.Element) {
  return attribute(element, 'hidden') !== undefined || attribute(element, 'aria-hidden') === 'true'
}

function attribute({ attrs }: Tree.Element, wanted: string) {
  return attrs.find(({ name }) => name === wanted)?.value
}

/** The first element of this name, in document order. */
function find(node: Tree.Node, tagName: string): Tree.Element | undefined {
  if ('tagName' in node && node.tagName === tagName) return node
  for (const child of 'childNodes' in node ? node.childNodes : []) {
    const found = find(child, tagName)
    if (found) return found
  }
  return undefined
}

function rawText(node: Tree.Node): string {
  if (node.nodeName === '#text') return (node as Tree.TextNode).value
  return 'childNodes' in node ? node.childNodes.map(rawText).join('') : ''
}
