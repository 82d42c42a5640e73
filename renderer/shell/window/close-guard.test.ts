import { expect, test, vi } from 'vitest'
import { closeGuardRegistry as guard } from './close-guard.ts'

test('closing saves every editor once, and tells the first failure', async () => {
  await guard.prepare()
  expect(guard.getSnapshot()).toEqual({ closing: true })
  guard.cancel()

  const first = Promise.withResolvers<void>()
  const save = vi.fn(() => first.promise)
  const remove = [guard.register(save), guard.register(() => Promise.reject(new Error('second')))]
  const closing = guard.prepare()
  expect(guard.prepare()).toBe(closing)
  first.reject(new Error('first'))
  await expect(closing).rejects.toThrow('first')
  expect(save).toHaveBeenCalledTimes(1)

  guard.cancel('first')
  expect(guard.getSnapshot()).toEqual({ closing: false, error: 'first' })
  for (const end of remove) end()
  await guard.flush()
  expect(guard.getSnapshot().closing).toBe(false)
})

test('after a stopped close the next one waits for what is still being saved', async () => {
  const slow = Promise.withResolvers<void>()
  const save = vi.fn(() => slow.promise)
  const remove = guard.register(save)
  const stopped = guard.prepare()
  await vi.waitFor(() => expect(save).toHaveBeenCalledTimes(1))
  guard.cancel('Saving took too long.')
  const next = guard.prepare()
  expect(next).not.toBe(stopped)
  await Promise.resolve()
  expect(save).toHaveBeenCalledTimes(1)
  slow.resolve()
  await next
  expect(save).toHaveBeenCalledTimes(2)
  remove()
})
