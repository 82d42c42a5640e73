import { useRef } from 'react'
import { t } from '../../../i18n/translate.ts'
import { classes } from '../../../ui/kit/classes.ts'
import '../texts.ts'
import './onboarding-pup.css'
import { pupShapes } from './pup-frames.ts'
import { usePup } from './use-pup.ts'

/** Keeps the person company while they choose. */
export function OnboardingPup() {
  const button = useRef<HTMLButtonElement>(null)
  const { pose, facesLeft, wagging, blinking, petted, barking, pet } = usePup(button)
  const frame = pose === 'alert' ? (wagging ? 'standWag' : 'stand') : pose
  return (
    <button
      ref={button}
      type="button"
      className="onboarding-pup"
      aria-label={t('onboarding.petPup')}
      onClick={pet}
    >
      {barking && (
        <span key={petted} className="onboarding-pup-bubble" role="status">
          {t('onboarding.pupBark')}
        </span>
      )}
      {pose === 'sleep' && (
        <span className="onboarding-pup-dream" aria-hidden>
          z
        </span>
      )}
      <svg
        key={`hop ${petted}`}
        className={classes(petted > 0 && 'is-hopping')}
        viewBox="0 0 16 11"
        width="48"
        height="33"
        shapeRendering="crispEdges"
        aria-hidden
      >
        <g transform={facesLeft ? 'matrix(-1 0 0 1 16 0)' : undefined}>
          {pupShapes(frame, blinking).map(({ color, path }) => (
            <path key={color} fill={color} d={path} />
          ))}
        </g>
      </svg>
    </button>
  )
}
