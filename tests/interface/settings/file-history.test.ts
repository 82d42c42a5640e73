/*
 * Clears a project's stored file history through the settings window, once by hand from the
 * calendar and once through the setting that does it automatically. The first test makes real
 * turns, restarts the service on the same data directory with a shifted clock, then rewrites the
 * logged times around a chosen midnight before it opens the dialog. The second picks periods in
 * the interface and reads the stored number of days back from the service.
 */
import { glob, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { openProjectWindow } from '../../support/project-window.ts'
import { startTestService } from '../../support/test-service.ts'
import { choose, openSettings } from './settings-window.ts'

const app = sharedInterface()
const MINUTE = 60_000
/** The service frees nothing that was written in the last day, and a file's change time can't be set back. */
const TWO_DAYS_AHEAD = 'const { now } = Date; Date.now = () => now() + 2 * 86_400_000'

// One zone is ahead of UTC and the other behind it, so a day boundary taken in UTC instead of the
// page's zone does not match.
test.for(['Pacific/Auckland', 'America/Los_Angeles'])(
  'history is cleared up to midnight in %s',
  async (timezoneId) => {
    const turns = ['one', 'two', 'three']
    const first = await openProjectWindow(app, {
      files: { 'notes.txt': 'none' },
      steps: turns.flatMap((content) => [
        { calls: [{ name: 'write', args: { path: 'notes.txt', content } }] },
        { text: 'Done.' },
      ]),
    })
    const { project } = first
    const sentAt: number[] = []
    for (const [at, text] of turns.entries()) {
      sentAt.push(Date.now())
      await first.prompt.fill(text)
      await first.prompt.press('Enter')
      await first.page.locator('.turn-changes').nth(at).waitFor()
    }

    // Only now, since whose work a change is depends on the files' own times.
    await first.service.stop()
    // Node imports the clock change ahead of the service's own code. NODE_OPTIONS is split at
    // spaces, so the source is percent-encoded to stay one option. The page itself keeps the real
    // clock.
    const service = await startTestService({
      dataDirectory: first.service.dataDirectory,
      environment: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(TWO_DAYS_AHEAD)}` },
    })
    const { page } = await app.openPage(`#/projects/${project.id}`, { service, timezoneId })

    // The 15th of the month that the calendar shows after one step back. Two turns end up just before it, one just after.
    const midnight = await page.evaluate(() => {
      // On 10 June, 30 days back is 11 May, so the result is 15 April at 00:00 in the page's zone.
      // If the 30 days lead into January, month index -1 rolls over to December of the year
      // before.
      const first = new Date(Date.now() - 30 * 86_400_000)
      return new Date(first.getFullYear(), first.getMonth() - 1, 15).getTime()
    })
    // Whatever was logged before the third prompt was sent lands a minute before midnight, the
    // rest a minute after it.
    const backdate = (time: string) =>
      new Date(midnight + (Date.parse(time) < sentAt[2]! ? -MINUTE : MINUTE)).toISOString()
    for await (const path of glob(join(project.storagePath, '**/*.jsonl'))) {
      await writeFile(path, (await readFile(path, 'utf8')).replace(/(?<="timestamp":")[^"]+/g, backdate))
    }

    await page.locator('.project-name').click()
    await page.getByRole('menuitem', { name: 'Settings' }).click()
    await page.getByText(/ used$/).waitFor()
    await page.getByRole('button', { name: 'Free up space' }).click()
    const dialog = page.getByRole('dialog', { name: 'Clear file history' })
    await dialog.getByRole('radio', { name: '1 year' }).click()
    await dialog.getByRole('button', { name: 'Nothing to clear' }).waitFor()
    await dialog.getByRole('radio', { name: '30 days' }).click()
    await dialog.getByRole('radio', { name: 'Custom' }).click()
    await page.getByRole('button', { name: 'Previous month' }).click()
    expect(await accessibilityProblems(page, '.file-history-calendar')).toEqual([])
    // The wait starts before the click, or a quick response could be missed. The address must end
    // in the very millisecond computed above, which ties the calendar's day to the page's zone.
    const announced = page.waitForResponse((response) => response.url().endsWith(`before=${midnight}`))
    await page.getByRole('button', { name: / 15, / }).click()
    const preview = await (await announced).json()
    expect(preview.turns).toBe(2)
    await dialog.getByText('2turns can no longer be undone').waitFor()
    expect(await accessibilityProblems(page, '.file-history-dialog')).toEqual([])

    await dialog.getByRole('button', { name: /^Clear \d/ }).click()
    await dialog.waitFor({ state: 'detached' })
    const { bytes } = await service.call('GET /projects/:projectId/checkpoints/history', {
      params: { projectId: project.id },
      query: {},
    })
    expect(bytes).toBe(preview.bytes - preview.removableBytes)
    await page.reload()
    await page.locator('.turn-changes').nth(2).getByRole('button', { name: 'Undo' }).waitFor()
    const undoable = page.getByRole('button', { name: 'Undo', disabled: false })
    await expect.poll(() => undoable.count()).toBe(1)
  },
)

test('automatic clearing asks first only when it would clear more', async () => {
  const service = await startTestService()
  const { page } = await openSettings(app, 'general', { service })
  const stored = async () => (await service.call('GET /settings/file-history')).autoClearDays
  // Each row starts from the period the previous one stored. Going from off to 30 days, or from 30
  // or 90 down to 7, clears more and asks; 30 to 90 and switching off clear less and do not.
  // Cancelling leaves 0 stored.
  for (const [period, answer, days] of [
    ['30 days', 'Cancel', 0],
    ['30 days', 'Clear automatically', 30],
    ['90 days', undefined, 90],
    ['7 days', 'Clear automatically', 7],
    ['Off', undefined, 0],
  ] as const) {
    await choose(page, 'Clear old history automatically', period)
    if (answer) await page.getByRole('dialog', { name: period }).getByRole('button', { name: answer }).click()
    await expect.poll(stored).toBe(days)
  }
})
