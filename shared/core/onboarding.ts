import Type from 'typebox'

export const OnboardingStatus = Type.Union([
  Type.Literal('pending'),
  Type.Literal('completed'),
  Type.Literal('skipped'),
])
export const OnboardingStep = Type.Union([Type.Literal('welcome'), Type.Literal('connect')])

export const OnboardingState = Type.Object({
  version: Type.Literal(1),
  status: OnboardingStatus,
  step: OnboardingStep,
})
export type OnboardingState = Type.Static<typeof OnboardingState>

export const INITIAL_ONBOARDING_STATE: OnboardingState = { version: 1, status: 'pending', step: 'welcome' }
