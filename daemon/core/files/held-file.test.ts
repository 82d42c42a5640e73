import { expect, test } from 'vitest'
import { onceReleased } from './held-file.ts'

test('a file that another program holds open on Windows is changed on a later try, or named', async () => {
  const held = Object.assign(new Error('EBUSY: resource busy or locked'), { code: 'EBUSY' })
  const change = (failures: number) => async () => {
    if (failures-- > 0) throw held
  }
  await onceReleased('art/boss.png', change(2), 'win32')
  await expect(onceReleased('art/boss.png', change(99), 'win32')).rejects.toMatchObject({
    message: expect.stringContaining('“art/boss.png”'),
    code: 'file_held',
  })
  await expect(onceReleased('art/boss.png', change(1), 'linux')).rejects.toBe(held)
})
