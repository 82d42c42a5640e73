/*
 * Renders one game's current state as an HTML page for its developer. Every request reads the room
 * directory and the data store anew, maps the results to rows of plain cells, and lets `table`
 * turn those into markup. Names, keys and save texts stay strings until `html` escapes them, and
 * `sendPage` adds the surrounding document.
 */
import type { Express } from 'express'
import type { Visitor } from '../identities.ts'
import type { GameServices } from './game-routes.ts'
import { textsFor } from './page-texts.ts'
import { html, sendPage } from './page.ts'

/**
 * Applied to each table separately: of 250 saves, the first 200 in the store's order are shown.
 */
const SHOWN_ROWS = 200
/**
 * A text of 300 characters is shown whole; one of 301 is cut to 300 and gets an ellipsis.
 */
const SHOWN_CHARACTERS = 300

/** What the service holds of one game: its rooms, leaderboards and saves. */
export function developerPage(app: Express, { rooms, gameData }: GameServices) {
  app.get('/dev/games/:gameId', (request, response) => {
    const { gameId } = request.params
    const texts = textsFor(request)
    const nothing = html`<p>${texts.nothing}</p>`
    const named = ({ name, isGuest }: Visitor) => (isGuest ? `${name} (${texts.guest})` : name)
    const { boards, saves } = gameData.overview(gameId)

    // The room's status doubles as a key into the page texts, as a board's order does below, so a
    // new status needs an entry in both languages.
    const roomRows = rooms.roomsOf(gameId).map((room) => {
      const { code, status, players } = room.describe()
      const names = players.map(({ name, connected }) => (connected ? name : `${name} (${texts.cutOff})`))
      return [code, texts[status], names.join(', ')]
    })
    const boardTables = boards.map(({ name, order, scores }) => {
      const rows = scores.map(({ player, score }) => [named(player), score])
      return html`<h3>${name}, ${texts[order]}</h3>
        ${table([texts.player, texts.score], rows)}`
    })
    // Save texts are cut before they are escaped, so the cut can't split a character reference.
    const saveRows = saves.map(({ player, key, text, updatedAt }) => [
      named(player),
      key,
      text.length > SHOWN_CHARACTERS ? `${text.slice(0, SHOWN_CHARACTERS)}…` : text,
      new Date(updatedAt).toLocaleString(texts.language),
    ])

    const body = html`<main>
      <h1>${texts.developerTitle}</h1>
      <p><code>${gameId}</code><br />${texts.developerNote}</p>
      <h2>${texts.rooms}</h2>
      ${roomRows.length > 0 ? table([texts.code, texts.status, texts.players], roomRows) : nothing}
      <h2>${texts.leaderboards}</h2>
      ${boardTables.length > 0 ? boardTables : nothing}
      <h2>${texts.saves}</h2>
      ${saveRows.length > 0 ? table([texts.player, texts.key, texts.value, texts.changed], saveRows) : nothing}
    </main>`
    sendPage(response, { language: texts.language, title: texts.developerTitle, body })
  })
}

/**
 * Cells are strings or numbers, never markup, so whatever a player typed is escaped on its way
 * into the row.
 */
function table(headings: string[], rows: (string | number)[][]) {
  const row = (cells: (string | number)[]) =>
    html`<tr>
      ${cells.map((cell) => html`<td>${cell}</td>`)}
    </tr>`
  return html`<table>
    <tr>
      ${headings.map((heading) => html`<th>${heading}</th>`)}
    </tr>
    ${rows.slice(0, SHOWN_ROWS).map(row)}
  </table>`
}
