import { useCallback, useEffect, useRef, useState, type RefObject } from 'react'
import { preferredScrollBehavior } from '../../ui/behavior/scroll-behavior.ts'
import { moveDockNode } from '../../ui/dock/dock-nodes.ts'
import { useProjectWindow } from '../window/use-project-window.ts'

const NEAR_END = 80
const FAR_FROM_END = 400

interface ChatFollowingOptions {
  /** Stands at the end of the chat while that is visible. */
  chatInput: HTMLElement
  visible: boolean
  /** Whether the reader is at the end. */
  followingRef: RefObject<boolean>
  onScrolled: () => void
}

/** Keeps the chat scrolled to the end while the reader is there, and reports when they are far from it. */
export function useChatFollowing({ chatInput, visible, followingRef, onScrolled }: ChatFollowingOptions) {
  const projectWindow = useProjectWindow()
  const [body, setBody] = useState<HTMLElement | null>(null)
  const [farFromEnd, setFarFromEnd] = useState(false)

  useEffect(() => {
    if (!body || !visible) return
    moveDockNode(body, chatInput)
    const toEnd = () => {
      body.style.setProperty('--chat-input-height', `${chatInput.offsetHeight}px`)
      if (followingRef.current) body.scrollTo({ top: body.scrollHeight, behavior: 'instant' })
      else setFarFromEnd(distanceToEnd(body) > FAR_FROM_END)
    }
    const resized = new ResizeObserver(toEnd)
    for (const element of [body, ...body.children]) resized.observe(element)
    const stop = projectWindow.store.subscribe((state, before) => {
      if (state.conversation.turns !== before.conversation.turns) requestAnimationFrame(toEnd)
    })
    toEnd()
    return () => {
      resized.disconnect()
      stop()
    }
  }, [projectWindow, body, chatInput, visible, followingRef])

  const latestOnScrolled = useRef(onScrolled)
  useEffect(() => {
    latestOnScrolled.current = onScrolled
  })
  useEffect(() => {
    if (!body) return
    let before = body.scrollTop
    const scrolled = () => {
      const distance = distanceToEnd(body)
      // New content also increases the distance to the end, so only scrolling up stops the following.
      const hasLeft = body.scrollTop < before
      before = body.scrollTop
      followingRef.current = distance < NEAR_END || (followingRef.current && !hasLeft)
      setFarFromEnd(distance > FAR_FROM_END)
      latestOnScrolled.current()
    }
    body.addEventListener('scroll', scrolled, { passive: true })
    return () => body.removeEventListener('scroll', scrolled)
  }, [body, followingRef])

  const followLatest = useCallback(
    (behavior: ScrollBehavior = 'auto') => {
      followingRef.current = true
      body?.scrollTo({ top: body.scrollHeight, behavior })
    },
    [body, followingRef],
  )
  return {
    bodyRef: setBody,
    farFromEnd,
    followLatest,
    jumpToLatest: () => followLatest(preferredScrollBehavior()),
  }
}

function distanceToEnd({ scrollHeight, scrollTop, clientHeight }: HTMLElement) {
  return scrollHeight - scrollTop - clientHeight
}
