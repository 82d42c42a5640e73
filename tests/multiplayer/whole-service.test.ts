/*
 * Takes one project through the whole service: a scripted model sets up a game, two browser pages
 * play it, and a second service continues from the same data. Bob's page is connected through a
 * cable that the test can cut, so that a lost connection can be tried in the middle of a match.
 * Then the first service stops and its port is occupied, which forces a new address. The pages
 * must find their way to it and be able to play again.
 */
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { closeServer, listen } from '../../daemon/core/http/loopback.ts'
import type { MultiplayerManifestConfig } from '../../packages/game-sdk/src/manifest.ts'
import { connectModel } from '../support/connected-model.ts'
import { startTestService, type TestService } from '../support/test-service.ts'
import { examples } from './guide-examples.ts'
import { PLAYTEST, press, pressInLobby, sharedBrowser, snapshot, startCable } from './pages.ts'

const open = sharedBrowser()

test(
  'the agent sets up gomoku; two players finish it though one is cut off, and it plays again after a restart',
  { timeout: 120_000 },
  async () => {
    // On an equal path the file of the game replaces the one of the lobby, because it is spread
    // last.
    const files = Object.entries({ ...examples.lobby, ...examples.gomoku })
    const service = await startTestService()
    const model = await connectModel(service, {
      steps: [
        { calls: [{ name: 'multiplayer_setup', args: { adapterId: 'gomoku' } }] },
        { calls: [{ name: 'game_sdk_setup', args: {} }] },
        { calls: [{ name: 'write', args: { path: 'server/rules.test.ts', content: '' } }] },
        { calls: [{ name: 'multiplayer_rules_test', args: {} }] },
        { calls: files.map(([path, content]) => ({ name: 'write', args: { path, content } })) },
        { text: 'Play it!' },
      ],
      aside: 'Gomoku',
    })
    const { id, workspacePath } = await service.ask<ProjectRecord>('/projects', { name: 'Gomoku' })
    const conversation = await service.ask<{ id: string }>(`/projects/${id}/conversations`, {})
    await service.ask(`/projects/${id}/conversations/${conversation.id}/turns`, { prompt: 'Gomoku for two' })
    // Tool results go back to the model as messages, so its requests show what the tools answered.
    // The path of a lobby file appears there once the model has asked for the writes.
    const told = () => JSON.stringify(model.requests.map(({ body }) => body.messages))
    await expect.poll(told, { timeout: 40_000 }).toContain('src/lobby.js')
    // JSON writes line breaks as `\n`, so `.*` can run across the results, and the order of the
    // three parts is checked too. The empty test file accounts for "0 passed, 0 failed".
    expect(told()).toMatch(/Local Colyseus backend is running at.*import init from.*0 passed, 0 failed/)

    // Read from disk on each call, because the address in the file changes when the service comes
    // back.
    const declared = async () => {
      const text = await readFile(join(workspacePath, 'multiplayer.json'), 'utf8')
      return (JSON.parse(text) as { multiplayer: MultiplayerManifestConfig }).multiplayer.serverUrl
    }
    /** As an editor that shows the project does. */
    const previewUrl = async ({ ask }: TestService) => {
      // The request is repeated until the preview is ready, as the first answer can come while it
      // is still starting.
      const lease = () =>
        ask<Pick<ProjectRecord, 'preview'>>(`/projects/${id}/preview/leases/1`, { automatic: true }, 'PUT')
      await expect.poll(async () => (await lease()).preview.status).toBe('ready')
      return `${(await lease()).preview.url}/${PLAYTEST}`
    }
    const firstAddress = await declared()
    const cable = await startCable(firstAddress)
    const url = await previewUrl(service)
    // Only Bob's page goes through the cable, so a cut leaves Ann connected and lets her see him
    // as away.
    const [ann, bob] = [await open(url), await open(url, cable.plugInto)]
    await pressInLobby(ann, 'Create a private room')
    await ann.getByText('waiting').waitFor()
    await bob.getByLabel('Room code').fill((await snapshot(ann))!.room!.code)
    await pressInLobby(bob, 'Join')
    await press(ann, 'Start')
    await press(bob, 'Wave')
    await ann.getByText('waves.').waitFor()

    const [black, white] = await inOrderOfTurns(ann, bob)
    await press(black, '0, 0')
    await press(white, '0, 1')
    for (const page of [ann, bob]) await page.getByText('○').waitFor()
    // Taken before the cut: after the repair Bob must have exactly this room and state again, with
    // no stone lost or doubled.
    const { room, state } = (await snapshot(ann))!
    cable.cut()
    await Promise.all([ann.getByText('(away)').waitFor(), bob.getByText('Reconnecting…').waitFor()])
    cable.mend()
    await expect.poll(() => snapshot(bob)).toMatchObject({ connection: 'connected', room, state })
    // With the opening stones each side has x = 0 to 3 in its row after this loop. Black then adds
    // x = 4 and has five, while white stays at four.
    for (const x of [1, 2, 3]) {
      await press(black, `${x}, 0`)
      await press(white, `${x}, 1`)
    }
    await press(black, '4, 0')
    const result = { winners: [(await snapshot(black))!.playerId], reason: 'five_in_a_row' }
    await expect.poll(async () => (await snapshot(white))!.room!.result).toEqual(result)

    await service.stop()
    // Taken either way: by this server, or by whoever was faster.
    const squatter = createServer()
    // With the old port taken the next service cannot get it back, so the address has to change. A
    // failure to listen is ignored, as it means that the port is in use already.
    await listen(squatter, Number(new URL(firstAddress).port)).catch(() => {})
    onTestFinished(() => closeServer(squatter))
    // The same data directory lets the new service find the project under its old id.
    const nextUrl = await previewUrl(await startTestService({ dataDirectory: service.dataDirectory }))
    expect(await declared()).not.toBe(firstAddress)
    await bob.unrouteAll({ behavior: 'ignoreErrors' }) // the stopped service breaks off what is under way
    for (const page of [ann, bob]) {
      await page.goto(nextUrl)
      // Before its room is open, the other player would get one of their own.
      await pressUntil(page, 'Play', async () => (await snapshot(page))?.room !== undefined)
    }
    const [first, second] = await inOrderOfTurns(ann, bob)
    await pressUntil(first, '7, 7', () => second.getByText('●').isVisible())
  },
)

/** The preview reloads once for the service's new address, and a press just before that is lost. */
async function pressUntil(page: Page, name: string, isDone: () => Promise<boolean>) {
  const button = page.getByRole('button', { name, exact: true })
  await expect
    .poll(async () => {
      // A failed click is no error here: the condition is checked after each attempt and ends the
      // loop.
      await button.click({ timeout: 1000 }).catch(() => {}) // hidden or disabled once it has worked
      return isDone()
    })
    .toBe(true)
}

/**
 * Returns the page whose turn it is first. The state is polled, since it can arrive after the page
 * shows the room.
 */
async function inOrderOfTurns(ann: Page, bob: Page) {
  await expect.poll(async () => (await snapshot(ann))?.state).toBeDefined()
  const { state, playerId } = (await snapshot(ann))!
  return state!.turn === playerId ? ([ann, bob] as const) : ([bob, ann] as const)
}
