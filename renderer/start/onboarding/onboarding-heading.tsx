import { useEffect, useRef, type ReactNode } from 'react'

/** Takes the focus, so that a screen reader begins with what is new. */
export function OnboardingHeading({ children }: { children: ReactNode }) {
  const heading = useRef<HTMLHeadingElement>(null)
  useEffect(() => heading.current!.focus({ preventScroll: true }), [])
  return (
    <h1 ref={heading} tabIndex={-1} className="onboarding-heading">
      {children}
    </h1>
  )
}
