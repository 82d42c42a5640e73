/*
 * Tours the pages that need no open project, the first set-up among them.
 */
import { pressEveryControl } from './press-every-control.ts'

pressEveryControl([
  { name: 'Home', address: '#/', reaches: 'Start blank' },
  { name: 'the projects', address: '#/projects', reaches: 'Duplicate' },
  {
    name: 'the first set-up',
    address: '#/',
    // The address is the same as Home's, so the stored onboarding state must differ.
    prepare: ({ ask }) => ask('/settings/onboarding', { status: 'pending', step: 'welcome' }, 'PUT'),
    reaches: 'Continue',
  },
])
