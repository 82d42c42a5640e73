import { expect, test } from 'vitest'
import { openInterface } from '../support/browser.ts'

const TEXT = 4.5
const SHAPE = 3
const GROUNDS = ['app', 'surface', 'surface-raised']
const HUES = ['doc', 'image', 'video', 'audio', 'model', 'code', 'data', 'danger', 'success', 'warning']

/** Each foreground colour with its backgrounds and the translucent layers that may lie between them. */
const PAIRS: [least: number, token: string, grounds: string[], washes: string[]][] = [
  ...['text', 'text-secondary', 'text-tertiary', 'accent'].map((name) =>
    onGrounds(TEXT, `color-${name}`, ['hover']),
  ),
  ...['text', 'text-secondary'].map((name) => onGrounds(TEXT, `color-${name}`, ['selected'])),
  ...['danger', 'success', 'warning'].map((name) => onGrounds(TEXT, `color-${name}`, ['hover', name])),
  ...['comment', 'keyword', 'number', 'string'].map((name) => onGrounds(TEXT, `syntax-${name}`, ['hover'])),
  ...HUES.map((name) => onGrounds(SHAPE, `hue-${name}`, ['selected'])),
  onGrounds(SHAPE, 'color-focus', ['selected']),
  onGrounds(SHAPE, 'color-outline', []),
  [TEXT, 'color-on-ink', ['ink', 'danger'], ['']],
  [TEXT, 'color-on-accent', ['accent'], ['']],
  [TEXT, 'color-text', ['lifted'], ['']],
]

function onGrounds(least: number, token: string, washes: string[]): [number, string, string[], string[]] {
  return [least, token, GROUNDS, ['', ...washes]]
}

test('texts and shapes stand out in every appearance and palette', async () => {
  await using app = await openInterface()
  const { page } = await app.openPage('index.html', { reducedMotion: 'no-preference' })
  await page.getByRole('main').waitFor()
  const weak = await page.evaluate((pairs) => {
    const probe = document.body.appendChild(document.createElement('i'))
    const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!

    /** The color that comes out when these lie over each other, as the browser mixes them. */
    const luminance = (layers: string[]) => {
      for (const layer of layers) {
        probe.style.color = layer
        canvas.fillStyle = getComputedStyle(probe).color
        canvas.fillRect(0, 0, 1, 1)
      }
      const [r, g, b] = [...canvas.getImageData(0, 0, 1, 1).data].map((channel) => {
        const part = channel / 255
        return part <= 0.03928 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4
      }) as [number, number, number]
      return 0.2126 * r + 0.7152 * g + 0.0722 * b
    }

    const found: string[] = []
    for (const appearance of ['light', 'dark']) {
      for (const palette of ['neutral', 'warm', 'contrast']) {
        Object.assign(document.documentElement.dataset, { appearance, palette })
        for (const [least, token, grounds, washes] of pairs) {
          for (const ground of grounds) {
            for (const wash of washes) {
              // A state's own color lies under its text as a tint.
              const tint = `color-mix(in srgb, var(--color-${wash}) 13%, transparent)`
              const washed = wash === 'hover' || wash === 'selected' ? `var(--color-${wash})` : tint
              const below = [`var(--color-${ground})`, ...(wash ? [washed] : [])]
              const [dark, light] = [luminance(below), luminance([...below, `var(--${token})`])].sort(
                (a, b) => a - b,
              )
              const ratio = (light! + 0.05) / (dark! + 0.05)
              if (ratio < least)
                found.push(`${appearance} ${palette}: ${token} on ${ground} ${wash} ${ratio.toFixed(2)}`)
            }
          }
        }
      }
    }
    return found
  }, PAIRS)
  expect(weak).toEqual([])
})
