import { useEffect, useLayoutEffect, useRef, useState, type CSSProperties, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import type { AccountProfileStatus } from '#shared/agent/agent-runtimes-api.ts'
import { isAccountRuntimeId, type AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { notifyModelsChanged } from '../../client/models-changed.ts'
import { listAgentAccountProfiles } from '../../client/requests/agent-runtimes.ts'
import { useRead, FOLLOW_MODELS } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { settingsRoute } from '../../navigation/hash-routes.ts'
import { moveFocusByKey } from '../../ui/behavior/arrow-keys.ts'
import {
  CheckIcon,
  ChevronDownIcon,
  PersonIcon,
  RefreshIcon,
  SettingsIcon,
  SpinnerIcon,
} from '../../ui/icons/icon-set.tsx'
import { IconButton, PlainButton } from '../../ui/kit/button.tsx'
import { Popover } from '../../ui/overlays/popover.tsx'
import { changeAccountProfile } from '../commands/model-settings.ts'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { isBusy, isConnected } from '../window/window-values.ts'
import {
  AccountUsagePercent,
  AccountUsageRing,
  AccountUsageWindows,
  currentLimits,
  tightestUsageLimit,
} from './account-usage.tsx'
import './agent-account-picker.css'
import './texts.ts'
import '../../widgets/agent-usage/texts.ts'

const ACCOUNT_PEEK_REFRESH_MS = 30_000
const ACCOUNT_PEEK_WIDTH = 240
const EDGE = 8

/** The account that an outside coding agent works with, where the person has more than one. */
export function AgentAccountPicker() {
  const provider = useWindowState(({ conversation }) => conversation.settings.model?.provider)
  return isAccountRuntimeId(provider) && <RuntimeAccounts key={provider} runtime={provider} />
}

function RuntimeAccounts({ runtime }: { runtime: AccountRuntimeId }) {
  const projectWindow = useProjectWindow()
  const chosen = useWindowState(({ conversation }) => conversation.settings.accountProfiles?.[runtime])
  const disabled = useWindowState(
    (state) => isBusy(state) || state.changingSettings !== undefined || !isConnected(state),
  )
  // Accounts are also added elsewhere: in the settings, or in the agent's own program.
  const { data: profiles = [], set: setProfiles } = useRead(
    ['agent-accounts', runtime],
    () => listAgentAccountProfiles(runtime),
    { reloadOn: FOLLOW_MODELS.reloadOn },
  )
  if (profiles.length < 2) return null

  const refresh = async () => {
    try {
      setProfiles(await listAgentAccountProfiles(runtime, true))
      notifyModelsChanged()
    } catch (error) {
      projectWindow.report(error)
    }
  }
  return (
    <AccountMenu
      runtime={runtime}
      profiles={profiles}
      current={profiles.find(({ id }) => id === chosen) ?? profiles[0]!}
      disabled={disabled}
      onChange={(id) => void changeAccountProfile(projectWindow, runtime, id)}
      onRefresh={refresh}
    />
  )
}

interface AccountMenuProps {
  runtime: AccountRuntimeId
  profiles: readonly AccountProfileStatus[]
  current: AccountProfileStatus
  disabled: boolean
  onChange: (id: string) => void
  onRefresh: () => Promise<void>
}

function AccountMenu({ runtime, profiles, current, disabled, onChange, onRefresh }: AccountMenuProps) {
  const trigger = useRef<HTMLButtonElement>(null)
  const menu = useRef<HTMLDivElement>(null)
  const [isOpen, setOpen] = useState(false)
  const [isRefreshing, setRefreshing] = useState(false)
  const [peek, setPeek] = useState<{ profileId: string; row: HTMLElement }>()
  const [now, setNow] = useClock(isOpen)
  const name = t('codingAgents.chatProfile', { name: runtime === 'codex-cli' ? 'Codex' : 'Claude Code' })
  const close = () => {
    setOpen(false)
    setPeek(undefined)
  }
  const refresh = async () => {
    setRefreshing(true)
    await onRefresh()
    setRefreshing(false)
  }
  const peeked = isOpen ? profiles.find(({ id }) => id === peek?.profileId) : undefined
  return (
    <>
      <PlainButton
        ref={trigger}
        className="agent-account-trigger"
        aria-label={`${name}: ${accountProfileShortName(current)}`}
        title={current.auth.account ?? accountProfileShortName(current)}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        disabled={disabled}
        onClick={() => {
          if (isOpen) return close()
          setNow(Date.now())
          setOpen(true)
        }}
      >
        <PersonIcon size="sm" />
        <span>{accountProfileShortName(current)}</span>
        <AccountUsagePercent limit={tightestUsageLimit(currentLimits(current, now))} />
        <ChevronDownIcon size="xs" />
      </PlainButton>
      <Popover
        open={isOpen}
        onClose={close}
        anchor={trigger}
        placement="bottom-end"
        className="agent-account-menu"
        label={name}
      >
        <header ref={menu}>
          <strong>{t('codingAgents.accountList')}</strong>
          <IconButton
            size="sm"
            label={t('codingAgents.accountManage')}
            onClick={() => {
              close()
              location.hash = settingsRoute('agents', runtime)
            }}
          >
            <SettingsIcon size="sm" />
          </IconButton>
          <IconButton
            size="sm"
            label={t('codingAgents.profileRecheck')}
            disabled={isRefreshing}
            onClick={() => void refresh()}
          >
            {isRefreshing ? <SpinnerIcon size="sm" /> : <RefreshIcon size="sm" />}
          </IconButton>
        </header>
        <div
          role="radiogroup"
          aria-label={name}
          tabIndex={-1}
          onPointerLeave={() => setPeek(undefined)}
          // The arrows only move: choosing closes the list and changes the account.
          onKeyDown={(event) =>
            moveFocusByKey(event, event.currentTarget.querySelectorAll<HTMLElement>('button:enabled'), {
              wrap: true,
            })
          }
        >
          {profiles.map((profile) => {
            const { id, auth } = profile
            const limits = currentLimits(profile, now)
            const show = (row: HTMLElement) => setPeek(limits.length > 0 ? { profileId: id, row } : undefined)
            return (
              <PlainButton
                key={id}
                role="radio"
                className="agent-account-row"
                aria-checked={id === current.id}
                tabIndex={id === current.id ? 0 : -1}
                disabled={disabled}
                onPointerEnter={({ currentTarget }) => show(currentTarget)}
                onFocus={({ currentTarget }) => show(currentTarget)}
                onBlur={() => setPeek(undefined)}
                onClick={() => {
                  close()
                  if (id !== current.id) onChange(id)
                }}
              >
                <span className="agent-account-name">
                  {accountProfileShortName(profile)}
                  <small>
                    {auth.account ?? (auth.status === 'signed-out' && t('codingAgents.signedOut'))}
                  </small>
                </span>
                <AccountUsagePercent limit={tightestUsageLimit(limits)} />
                {limits.slice(0, 2).map((limit) => (
                  <AccountUsageRing key={limit.id} limit={limit} />
                ))}
                {id === current.id && <CheckIcon size="sm" />}
              </PlainButton>
            )
          })}
        </div>
      </Popover>
      {peek && peeked && <AccountPeek profile={peeked} row={peek.row} menu={menu} now={now} />}
    </>
  )
}

interface AccountPeekProps {
  profile: AccountProfileStatus
  row: HTMLElement
  menu: RefObject<HTMLElement | null>
  now: number
}

/** An account's limits in detail, shown beside the menu. */
function AccountPeek({ profile, row, menu, now }: AccountPeekProps) {
  const peek = useRef<HTMLDivElement>(null)
  const [style, setStyle] = useState<CSSProperties>({ visibility: 'hidden' })
  useLayoutEffect(() => {
    const around = menu.current!.parentElement!.getBoundingClientRect()
    const beside = around.right + 6
    const fits = beside + ACCOUNT_PEEK_WIDTH <= innerWidth - EDGE
    const left = fits ? beside : Math.max(EDGE, around.left - 6 - ACCOUNT_PEEK_WIDTH)
    const lowest = innerHeight - EDGE - peek.current!.offsetHeight
    const top = Math.max(EDGE, Math.min(row.getBoundingClientRect().top - EDGE, lowest))
    setStyle({ left, top })
  }, [menu, row, profile])
  return createPortal(
    <div
      ref={peek}
      role="tooltip"
      className="agent-account-peek"
      style={{ width: ACCOUNT_PEEK_WIDTH, ...style }}
      data-native-preview-overlay
    >
      <strong>{profile.auth.account ?? accountProfileShortName(profile)}</strong>
      <AccountUsageWindows limits={currentLimits(profile, now)} now={now} />
    </div>,
    document.body,
  )
}

function accountProfileShortName({ id, name }: AccountProfileStatus) {
  return id === 'system' ? t('codingAgents.profileSystemShort') : name
}

/** The current time, ticking only while `isRunning`. */
function useClock(isRunning: boolean) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!isRunning) return
    const timer = setInterval(() => setNow(Date.now()), ACCOUNT_PEEK_REFRESH_MS)
    return () => clearInterval(timer)
  }, [isRunning])
  return [now, setNow] as const
}
