/*
 * Sends playtest requests over the shell channel by means of the request handling inherited from
 * DesktopRequests, adding only the playtest settings and the fixed web capabilities that callers
 * check before they send an operation.
 */
import {
  WEB_GAME_USE_CAPABILITIES,
  type GameUseDriver,
  type GameUseRequest,
  type GameUseResult,
} from '#shared/game/playtest.ts'
import { DesktopRequests, type ShellChannel } from './desktop-requests.ts'

const PLAYTESTS = {
  prefix: 'brivalto:playtest',
  tool: 'Game use',
  service: 'Desktop playtest service',
  cancelsOnClose: false,
}

/** The web runtime, whose games run in the shell's hidden pages. */
export class ProcessPlaytestDriver
  extends DesktopRequests<GameUseRequest, GameUseResult>
  implements GameUseDriver
{
  readonly capabilities = WEB_GAME_USE_CAPABILITIES

  constructor(channel: ShellChannel, timeoutMs?: number) {
    super(PLAYTESTS, channel, timeoutMs)
  }
}
