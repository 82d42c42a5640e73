import { expect, test } from 'vitest'
import type { ExampleSummary } from '#shared/projects/examples.ts'
import { sharedInterface } from '../../support/browser.ts'
import { openProjectWindow } from '../../support/project-window.ts'
import { tour } from './tour.ts'

export type Window = Awaited<ReturnType<typeof openProjectWindow>>

export interface Place {
  name: string
  /** `:project` stands for the id of a web game project. */
  address: string | ((window: Window) => Promise<string>)
  /** Starts what the service needs, and gives the variables that name it. */
  environment?: () => Promise<NodeJS.ProcessEnv>
  /** Brings about what the page should show. The project's window is open. */
  prepare?: (window: Window) => Promise<unknown>
  /** Part of the name of a control that the tour must get to, so that it can't pass by finding nothing. */
  reaches: string
  /** Where other lines cover the rest of the window: the controls to pass over instead of `SKIPPED`. */
  skip?: RegExp
}

/** What removes something, opens a dialog of the system, signs in, or changes the language that these names are in. */
export const SKIPPED = /"[^"]*(remove|delete|archive|discard|a folder|sign in|sign out|中文)[^"]*"$/i

/** Walks through the pages, and all that can be reached from each. */
export function pressEveryControl(places: readonly Place[]) {
  const app = sharedInterface()
  const seenElsewhere = new Set<string>()

  test.for(places)(
    'every control of $name can be pressed',
    { timeout: 480_000 },
    async ({ address, environment, prepare, reaches, skip = SKIPPED }) => {
      const projectWindow = await openProjectWindow(app, {
        files: { 'index.html': '<h1>Leap</h1>' },
        steps: [{ text: 'It jumps.' }],
        environment: await environment?.(),
      })
      const { page, project, ask } = projectWindow
      const examples = await ask<ExampleSummary[]>('/examples')
      const names = [project, ...examples].map(({ name }) => name).join('|')
      await prepare?.(projectWindow)
      const hash = typeof address === 'string' ? address : await address(projectWindow)
      await page.evaluate((next) => (location.hash = next), hash.replace(':project', project.id))

      const { pressed, problems, missingRoutes } = await tour(page, {
        shortcuts: ['Control+k'],
        skip,
        seenElsewhere,
        varying: new RegExp(`(${names}|Leap|Untitled|Make it jump|·).*|\\d+`),
      })
      expect(problems).toEqual([])
      expect(missingRoutes).toEqual([])
      expect(pressed).toContainEqual(expect.stringContaining(reaches))
    },
  )
}

export async function playOneTurn({ page, prompt }: Window) {
  await prompt.fill('Make it jump')
  await prompt.press('Enter')
  await page.locator('.turn').getByText('It jumps.').waitFor()
}
