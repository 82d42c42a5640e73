import { useCallback, useEffect, useRef, useState, type RefObject } from 'react'

type Pose = 'sit' | 'alert' | 'sleep'

const PUP_SLEEP_DELAY = 18_000
/** How near the pointer comes before the pup looks up. */
const PUP_NOTICE_RADIUS = 150
const TURN_MARGIN = 6
const WAG_TIME = 170
const BLINK_TIME = 140
const BARK_TIME = 900

/** What the pup is up to. With reduced motion it only answers to being petted. */
export function usePup(element: RefObject<HTMLElement | null>) {
  const [still] = useState(() => window.matchMedia('(prefers-reduced-motion: reduce)').matches)
  const [pose, setPose] = useState<Pose>('sit')
  const [facesLeft, setFacesLeft] = useState(false)
  /** How often it was petted; the newest time shows a bark. */
  const [petted, setPetted] = useState(0)
  const [barking, setBarking] = useState(false)

  const sleepTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const stayAwake = useCallback(() => {
    clearTimeout(sleepTimer.current)
    sleepTimer.current = setTimeout(() => setPose('sleep'), PUP_SLEEP_DELAY)
  }, [])
  useEffect(() => {
    if (!still) stayAwake()
    return () => clearTimeout(sleepTimer.current)
  }, [still, stayAwake])

  useEffect(() => {
    if (still) return
    let frame = 0
    const notice = ({ clientX, clientY }: PointerEvent) => {
      const { left, top, width, height } = element.current!.getBoundingClientRect()
      const [x, y] = [clientX - left - width / 2, clientY - top - height / 2]
      const isNear = Math.hypot(x, y) < PUP_NOTICE_RADIUS
      if (isNear || pose === 'alert') {
        setPose(isNear ? 'alert' : 'sit')
        stayAwake()
      }
      if ((isNear || pose !== 'sleep') && Math.abs(x) > TURN_MARGIN) setFacesLeft(x < 0)
    }
    const follow = (event: PointerEvent) => {
      if (event.pointerType !== 'mouse') return
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => notice(event))
    }
    window.addEventListener('pointermove', follow)
    return () => {
      cancelAnimationFrame(frame)
      window.removeEventListener('pointermove', follow)
    }
  }, [element, pose, still, stayAwake])

  useEffect(() => {
    if (petted === 0) return
    const timer = setTimeout(() => setBarking(false), BARK_TIME)
    return () => clearTimeout(timer)
  }, [petted])
  const pet = () => {
    setPose('alert')
    setPetted(petted + 1)
    setBarking(true)
    stayAwake()
  }
  const wagging = useWagging(pose === 'alert' && !still)
  const blinking = useBlinking(pose !== 'sleep' && !still)
  return { pose, facesLeft, wagging, blinking, petted, barking, pet }
}

function useWagging(enabled: boolean) {
  const [wagging, setWagging] = useState(false)
  useEffect(() => {
    if (!enabled) return
    const timer = setInterval(() => setWagging((now) => !now), WAG_TIME)
    return () => clearInterval(timer)
  }, [enabled])
  return enabled && wagging
}

function useBlinking(enabled: boolean) {
  const [blinking, setBlinking] = useState(false)
  useEffect(() => {
    if (!enabled) return
    const wait = blinking ? BLINK_TIME : 2600 + Math.random() * 3400
    const timer = setTimeout(() => setBlinking(!blinking), wait)
    return () => clearTimeout(timer)
  }, [enabled, blinking])
  return enabled && blinking
}
