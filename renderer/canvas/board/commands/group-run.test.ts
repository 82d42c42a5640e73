import { expect, test, vi } from 'vitest'
import type { OrderedNode } from '../../model/board-layout.ts'
import { runInOrder } from './group-run.ts'

vi.mock('../../nodes/chrome/text-composer.tsx', () => ({}))

const entry = (id: string, ...dependencies: string[]): OrderedNode => ({
  node: { id, type: 'audio', position: { x: 0, y: 0 }, data: { prompt: '' } },
  dependencies,
})

test('three nodes run at a time, each after what it reads, and a failure stops those that read it', async () => {
  const runs = new Map<string, PromiseWithResolvers<void>>()
  const done = runInOrder(
    [entry('a'), entry('after-a', 'a'), entry('b'), entry('c'), entry('d'), entry('after-b', 'b')],
    ({ id }) => runs.set(id, Promise.withResolvers()).get(id)!.promise,
    new AbortController().signal,
  )
  expect([...runs.keys()]).toEqual(['a', 'b', 'c'])

  runs.get('a')!.resolve()
  await expect.poll(() => [...runs.keys()]).toEqual(['a', 'b', 'c', 'after-a'])
  runs.get('b')!.reject(new Error('No credit'))
  await expect.poll(() => runs.has('d')).toBe(true)
  for (const run of runs.values()) run.resolve()

  expect([...(await done)].map(([{ id }, error]) => `${id}: ${(error as Error).message}`)).toEqual([
    'b: No credit',
    'after-b: A node that it uses failed.',
  ])
})
