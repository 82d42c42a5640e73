import { expect, test } from 'vitest'
import { AVATAR_CACHE_LIMIT, AvatarCache } from './avatar-cache.ts'

test('a full cache evicts the oldest avatar that nobody shows, and a failure is tried again', async () => {
  const loads: string[] = []
  const cache = new AvatarCache(async (id) => {
    loads.push(id)
    if (id === 'broken') throw new Error('Not found')
    return `blob:${id}`
  })
  expect(await cache.retain('broken').picture).toBeUndefined()
  cache.retain('shown')
  for (let id = 0; id < AVATAR_CACHE_LIMIT; id++) cache.retain(String(id)).release()

  loads.length = 0
  for (const id of ['shown', '1', '0', 'broken']) await cache.retain(id).picture
  expect(loads).toEqual(['0', 'broken'])
})
