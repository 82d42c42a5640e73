import { expect, test } from 'vitest'
import { approvalWords } from './approval-texts.ts'

test('a screen reader is told the command and what "Always allow" covers', () => {
  const always = { scope: 'saved' as const, rules: ['npm *', 'src/**'] }
  expect(
    approvalWords({
      kind: 'command',
      tool: 'bash',
      command: 'npm install',
      reason: 'To build',
      paths: [{ path: '/art', access: 'write' }],
      network: true,
      always,
    }).split('\n'),
  ).toEqual([
    'npm install',
    'To build',
    'Write /art',
    'Network access',
    'If remembered, it covers commands that begin with “npm”, files in src.',
  ])
})
