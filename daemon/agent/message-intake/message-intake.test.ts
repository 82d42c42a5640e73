import { expect, test, vi } from 'vitest'
import { MessageIntake, type MessageIntakeServices } from './index.ts'

test('a scheduled message stays unsent while its provider is off', async () => {
  const services = {
    agents: { prompt: vi.fn(() => ({})), isProjectBusy: () => false },
    conversations: {
      model: async () => ({ provider: 'acme', id: 'large' }),
      setInitialTitle: () => undefined,
      store: async () => {},
    },
    projects: { engage: async () => false, touch: async () => {} },
    isProviderEnabled: vi.fn(() => false),
    nameProject: () => {},
  }
  const intake = new MessageIntake(services as unknown as MessageIntakeServices)
  const conversation = { summary: { id: 'c', title: 'Fox' } }
  const send = await intake.prepareScheduled({ id: 'p' } as never, conversation as never, 'Jump')
  expect(send()).toBe(false)
  expect(services.agents.prompt).not.toHaveBeenCalled()
  services.isProviderEnabled.mockReturnValue(true)
  await send()
  expect(services.agents.prompt).toHaveBeenCalledOnce()
})
