import type { Bench } from './run.ts'
import { openBuiltInterface } from './support/built-interface.ts'

/** The cost of appending one word to a long message, layout included. */
const bench: Bench = async () => {
  await using app = await openBuiltInterface()
  const { page } = await app.openPage('kit.html')
  const measure = page.getByRole('button', { name: 'Measure' })
  await measure.click()
  await measure.click() // the first run includes JIT compilation
  const times = await page.locator('output', { hasText: / ms, / }).innerText()
  const [short, long] = times.split(', ').map(Number.parseFloat) as [number, number]
  return [
    {
      what: 'A word more in a Markdown message of 100 KB',
      ours: long,
      reference: short,
      referenceName: 'at its start',
    },
  ]
}
export default bench
