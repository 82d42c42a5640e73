/*
 * Signs a player in by name and hands the game a one-time code to exchange for a token. The game
 * opens the authorize address with its challenge and state; the form there posts back to the same
 * address, so the query is checked again on submission. The code then returns by redirect or by a
 * message to the opening window, and the token route redeems it with the verifier behind the
 * challenge. Pending codes live in `Identities`, not here.
 */
import express, { type Express } from 'express'
import Type from 'typebox'
import { BrivaltoError } from '../../../game-sdk/src/errors.ts'
import { isGameId, isLoopbackUrl } from '../../../game-sdk/src/manifest.ts'
import { LIMITS } from '../../../game-sdk/src/protocol.ts'
import { cleanName, type Identities } from '../identities.ts'
import { checker } from '../refusal.ts'
import { textsFor } from './page-texts.ts'
import { html, sendPage } from './page.ts'

/**
 * Issued codes, 48 hex digits, and SHA-256 challenges, 64 hex digits, both fit this pattern.
 */
const Secret = Type.String({ pattern: '^[\\w-]{16,128}$' })
const checkQuery = checker(
  Type.Object({
    gameId: Type.String(),
    returnTo: Type.String(),
    mode: Type.Enum(['popup', 'redirect']),
    state: Secret,
    challenge: Secret,
  }),
  'This sign-in was not started by a game.',
)
const checkForm = checker(
  Type.Object({ name: Type.Optional(Type.String()), cancel: Type.Optional(Type.String()) }),
  'The form could not be read.',
)
const checkRedemption = checker(
  Type.Object({ code: Secret, verifier: Secret }),
  'That is not a sign-in code.',
)

/**
 * The browser delivers the message only if the opener is still at the given origin. Without an
 * opener nothing is sent.
 */
const TELL_OPENER = `const { origin, answer } = document.querySelector('main').dataset
opener?.postMessage(JSON.parse(answer), origin)`

/** Test sign-in by name, as an authorization code with a proof key: the token never appears in an address. */
export function signInRoutes(app: Express, identities: Identities) {
  app.get('/v1/game-auth/authorize', (request, response) => {
    // Called only for its errors, so a bad link is refused before a form is shown.
    readAttempt(request.query)
    const texts = textsFor(request)
    const body = html`<main class="narrow">
      <h1>${texts.signInTitle}</h1>
      <p>${texts.signInNote}</p>
      <form method="post">
        <label
          >${texts.name}
          <input
            name="name"
            required
            autofocus
            autocomplete="off"
            pattern=".*\\S.*"
            maxlength="${LIMITS.playerName}"
        /></label>
        <button class="primary">${texts.signIn}</button>
        <button name="cancel" value="1" formnovalidate>${texts.cancel}</button>
      </form>
    </main>`
    sendPage(response, { language: texts.language, title: texts.signInTitle, body })
  })

  // The app's own parser reads only JSON, so this route brings one for form bodies.
  app.post('/v1/game-auth/authorize', express.urlencoded({ limit: '4kb' }), (request, response) => {
    const { gameId, challenge, state, mode, page } = readAttempt(request.query)
    const form = checkForm(request.body)
    // Cancelling and a name with nothing left after cleaning both give an empty string. Spreading
    // that below adds nothing, so the answer carries the state without a code.
    const name = form.cancel ? '' : cleanName(form.name)
    const answer = {
      brivaltoState: state,
      ...(name && { brivaltoCode: identities.signInByName(gameId, name, challenge) }),
    }
    if (mode === 'redirect') {
      // Browsers don't send the fragment to a server, so the code stays out of the request for the
      // page. Any fragment already in the return address is replaced.
      page.hash = new URLSearchParams(answer).toString()
      // 303 makes the browser follow with a GET instead of posting the form again.
      return response.redirect(303, page.href)
    }
    const { language, signInTitle: title, closeWindow } = textsFor(request)
    // The answer is JSON in an attribute: its quotes are escaped here, and `dataset` gives them
    // back decoded for the script to parse.
    const body = html`<main
      class="narrow"
      data-origin="${page.origin}"
      data-answer="${JSON.stringify(answer)}"
    >
      <p>${closeWindow}</p>
    </main>`
    sendPage(response, { language, title, body, script: TELL_OPENER })
  })

  app.post('/v1/game-auth/token', (request, response) => {
    // The challenge has to be the lower-case hex SHA-256 of this verifier, and the code at most 60
    // seconds old. A failed attempt uses the code up as well.
    const { code, verifier } = checkRedemption(request.body)
    response.json(identities.redeem(code, verifier))
  })

  app.get('/v1/game-auth/me', (request, response) => {
    // No game id is passed, so a token for any game is accepted.
    const { id, name } = identities.verify(request.headers.authorization)
    response.json({ user: { id, name } })
  })
}

function readAttempt(query: unknown) {
  // `returnTo` is split off so that callers get only the parsed and checked `page`.
  const { returnTo, ...attempt } = checkQuery(query)
  if (!isGameId(attempt.gameId)) throw new BrivaltoError('invalid_request', 'That is not a game id.')
  if (!/^https?:/.test(returnTo) || !isLoopbackUrl(returnTo))
    throw new BrivaltoError('not_allowed', 'Test sign-in returns only to pages on this computer.')
  return { ...attempt, page: new URL(returnTo) }
}
