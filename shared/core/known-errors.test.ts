import { expect, test } from 'vitest'
import { knownError, withCode } from './known-errors.ts'

/** As Node's own errors are. */
const system = (message: string, rest: object) => Object.assign(new Error(message), rest)

const refused = system("EACCES: permission denied, open '/games/fox/a.tmp'", {
  code: 'EACCES',
  syscall: 'open',
  path: '/games/fox/a.tmp',
})
const closedFolder = system("EACCES: permission denied, scandir '/games'", {
  code: 'EACCES',
  syscall: 'scandir',
  path: '/games',
})
const unknownHost = system('getaddrinfo ENOTFOUND api.github.com', {
  code: 'ENOTFOUND',
  syscall: 'getaddrinfo',
})
const noAnswer = new TypeError('fetch failed', { cause: unknownHost })

test.each([
  [refused, { code: 'EACCES', values: { folder: '/games/fox' } }],
  [closedFolder, { code: 'EACCES', values: { folder: '/games' } }],
  [new Error(`Not saved: ${refused.message}`, { cause: refused }), { code: 'EACCES' }],
  [new Error('The board is damaged.', { cause: refused }), undefined],
  [noAnswer, { code: 'network_unreachable' }],
  [
    new Error(`Could not reach GitHub: fetch failed (${unknownHost.message})`, { cause: noAnswer }),
    { code: 'network_unreachable' },
  ],
  [new Error(`ENOTFOUND: ${unknownHost.message}`, { cause: noAnswer }), { code: 'network_unreachable' }],
  [
    new TypeError('terminated', { cause: system('other side closed', { code: 'UND_ERR_SOCKET' }) }),
    { code: 'network_unreachable' },
  ],
  [new Error('Busy', { cause: withCode('agent_busy', new Error('Busy')) }), { code: 'agent_busy' }],
])('%s', (error, known) => {
  if (known) expect(knownError(error)).toMatchObject(known)
  else expect(knownError(error)).toBeUndefined()
})
