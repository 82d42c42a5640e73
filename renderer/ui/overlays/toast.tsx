import {
  createContext,
  use,
  useCallback,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ReactNode,
} from 'react'
import { createPortal } from 'react-dom'
import { errorText } from '../../client/api-error.ts'
import { t } from '../../i18n/translate.ts'
import { placeToasts } from './toast-place.ts'

interface ToastMessage {
  title: string
  description?: string
  tone?: 'default' | 'success' | 'warning' | 'danger'
  action?: { label: string; onClick: () => void }
  /** Stays until it is closed, or the component that shows it is gone. */
  stays?: boolean
}
type ShowToast = (message: ToastMessage) => void

interface Toasts {
  show: (message: ToastMessage & { owner: string }) => number
  close: (id: number) => void
  closeOf: (owner: string) => void
}

const TOAST_TIME = 4000
const MAX_TOASTS = 3
/** Shorter work shows its result before anybody wonders. */
const LONG_WORK = 1000
/** How often a toast that stays may look for a place, while the page changes. */
const PLACING_PAUSE = 250

const ToastContext = createContext<Toasts>({ show: () => 0, close: () => {}, closeOf: () => {} })

/** Reports an outcome without getting in the way: `toast({ title: t('common.saved'), tone: 'success' })`. */
export function useToast(): ShowToast {
  const { show, closeOf } = use(ToastContext)
  const owner = useId()
  const isGone = useIsGone()
  useEffect(() => () => closeOf(owner), [closeOf, owner])
  return useCallback(
    (message) => {
      // After that component is gone, only warnings stay: the person may not know yet that an export lacks files.
      const stays = message.stays && (!isGone.current || message.tone === 'warning')
      show({ ...message, owner, stays })
    },
    [show, owner, isGone],
  )
}

interface LongWork {
  /** What the work is about: the title of a failure. */
  subject: string
  running: string
  /** Left out where the caller reports success itself. */
  done?: string
}
export type FollowWork = <Result>(texts: LongWork, work: () => Promise<Result>) => Promise<Result>

/**
 * Says that long work is under way, and how it ended, on whatever page the person is by then. The caller gets a failure
 * as well, and shows it if it is still there.
 */
export function useLongWork(): FollowWork {
  const { show, close } = use(ToastContext)
  const owner = useId()
  const isGone = useIsGone()
  return useCallback(
    async ({ subject, running, done }, work) => {
      let shown: number | undefined
      const timer = setTimeout(() => {
        shown = show({ title: running, owner, stays: true })
      }, LONG_WORK)
      const end = () => {
        clearTimeout(timer)
        if (shown !== undefined) close(shown)
      }
      try {
        const result = await work()
        end()
        if (done && (shown !== undefined || isGone.current)) show({ title: done, tone: 'success', owner })
        return result
      } catch (error) {
        end()
        if (isGone.current)
          show({ title: subject, description: errorText(error), tone: 'danger', owner, stays: true })
        throw error
      }
    },
    [show, close, owner, isGone],
  )
}

/** For work that outlives the component which began it. */
function useIsGone() {
  const isGone = useRef(false)
  useEffect(() => {
    isGone.current = false
    return () => {
      isGone.current = true
    }
  }, [])
  return isGone
}

export function ToastProvider({ children }: { children: ReactNode }) {
  const [toasts, setToasts] = useState<(ToastMessage & { id: number; owner: string })[]>([])
  const lastId = useRef(0)
  const close = useCallback<Toasts['close']>(
    (id) => setToasts((shown) => shown.filter((toast) => toast.id !== id)),
    [],
  )
  const show = useCallback<Toasts['show']>(
    (message) => {
      const id = ++lastId.current
      setToasts((shown) => [
        ...shown.filter(({ stays, title }) => stays && title !== message.title),
        ...shown.filter(({ stays }) => !stays).slice(1 - MAX_TOASTS),
        { ...message, id },
      ])
      if (!message.stays) setTimeout(() => close(id), TOAST_TIME)
      return id
    },
    [close],
  )
  const closeOf = useCallback<Toasts['closeOf']>(
    (owner) => setToasts((shown) => shown.filter((toast) => !toast.stays || toast.owner !== owner)),
    [],
  )
  const value = useMemo(() => ({ show, close, closeOf }), [show, close, closeOf])
  const list = useRef<HTMLOListElement>(null)
  const newest = toasts.at(-1)?.id
  useLayoutEffect(() => {
    if (newest === undefined) list.current!.removeAttribute('style') // back to the corner
    else makeWay(list.current!)
  }, [newest])
  const isStaying = toasts.some(({ stays }) => stays)
  useEffect(() => (isStaying ? keepOutOfTheWay(list.current!) : undefined), [isStaying])
  return (
    <ToastContext value={value}>
      {children}
      {createPortal(
        <ol ref={list} className="ui-toasts" aria-live="polite" data-above-modals data-native-preview-overlay>
          {toasts.map(({ id, title, description, tone = 'default', action, stays }) => (
            <li key={id}>
              <div className={`ui-toast ui-toast-${tone}`} role="status">
                <strong>{title}</strong>
                {description && <span>{description}</span>}
                {(action || stays) && (
                  <div className="ui-toast-actions">
                    {action && (
                      <button
                        type="button"
                        onClick={() => {
                          close(id)
                          action.onClick()
                        }}
                      >
                        {action.label}
                      </button>
                    )}
                    {stays && (
                      <button type="button" onClick={() => close(id)}>
                        {t('common.close')}
                      </button>
                    )}
                  </div>
                )}
              </div>
            </li>
          ))}
        </ol>,
        document.body,
      )}
    </ToastContext>
  )
}

/** Panels that open while a toast stays may have controls where it stands. */
function keepOutOfTheWay(list: HTMLElement) {
  let timer: ReturnType<typeof setTimeout> | undefined
  const place = () => {
    timer = undefined
    makeWay(list)
  }
  const changes = new MutationObserver(() => (timer ??= setTimeout(place, PLACING_PAUSE)))
  changes.observe(document.body, { childList: true, subtree: true })
  return () => {
    changes.disconnect()
    clearTimeout(timer)
  }
}

function makeWay(list: HTMLElement) {
  // Nothing may move between the person and an action.
  if (!list.matches(':hover, :focus-within')) placeToasts(list)
}
