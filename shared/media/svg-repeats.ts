interface SvgNode {
  readonly nodeType: number
}

/** An element as a browser and an XML parser have it. */
interface SvgElement extends SvgNode {
  readonly tagName: string
  readonly attributes: Iterable<{ readonly name: string; readonly value: string }>
  readonly childNodes: Iterable<SvgNode>
}

/** Properties that the elements below inherit, each of which then repeats what is named. */
const INHERITED = /^(?:fill|stroke|marker.*)$/

/**
 * How many more elements an SVG draws than it holds. What `<use>`, patterns, masks and markers repeat may itself repeat
 * something, so a kilobyte can become billions of elements, and they would block the page that shows them.
 */
export function countSvgRepeats(root: SvgElement): number {
  const elements = [root]
  for (const element of elements) for (const child of childElements(element)) elements.push(child)
  // Where several have one id, browsers take the first of the document. Here all count.
  const byId = Map.groupBy(elements, (element) => attribute(element, 'id'))
  const hasMarkers = elements.some(({ tagName }) => tagName === 'marker')

  /** A marker stands at every point of a line. */
  const ownSize = (element: SvgElement) => {
    const points = hasMarkers ? (attribute(element, 'd') ?? attribute(element, 'points')) : undefined
    return 1 + (points?.match(/[\d.]+/g)?.length ?? 0)
  }

  const sizes = new Map<SvgElement, number>()
  const drawnSize = (element: SvgElement): number => {
    const known = sizes.get(element)
    if (known !== undefined) return known
    sizes.set(element, 0) // what repeats itself isn't drawn
    const inner = childElements(element).reduce((sum, child) => sum + drawnSize(child), ownSize(element))
    let size = inner
    for (const { name, id } of references(element)) {
      for (const target of byId.get(id) ?? []) {
        if (target.tagName.endsWith('Gradient')) continue
        size += drawnSize(target) * (INHERITED.test(name) ? inner : 1)
      }
    }
    sizes.set(element, size)
    return size
  }
  return drawnSize(root) - elements.reduce((sum, element) => sum + ownSize(element), 0)
}

function childElements({ childNodes }: SvgElement) {
  return [...childNodes].filter((node) => node.nodeType === 1) as SvgElement[]
}

function attribute({ attributes }: SvgElement, wanted: string) {
  return [...attributes].find(({ name }) => name === wanted)?.value
}

function references({ attributes }: SvgElement) {
  return [...attributes].flatMap(({ name, value }) => {
    // Its prefix can be any that the file gives to XLink.
    if (/^(?:.+:)?href$/.test(name))
      return value.startsWith('#') ? { name, id: decodeId(value.slice(1)) } : []
    const properties = name === 'style' ? value.split(';').map((each) => each.split(':')) : [[name, value]]
    return properties.flatMap(([property = '', text = '']) => {
      const id = /url\(\s*["']?#([^"')\s]+)/i.exec(text)?.[1]
      return id === undefined ? [] : { name: property.trim(), id: decodeId(id) }
    })
  })
}

/** Browsers find the id "a" for "#%61" too. Unlike `decodeURIComponent`, this takes a single "%" as they do. */
function decodeId(id: string) {
  return new URLSearchParams(`=${id.replace(/[+&]/g, encodeURIComponent)}`).get('')!
}
