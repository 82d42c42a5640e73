import Type from 'typebox'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { AgentNoticeLog } from '../agent-notices.ts'

const NoticeQuery = Type.Object({ after: Type.Optional(Type.Unknown()) })

/** The shell and the sidebar poll this for anything to tell the person. */
export function noticeRoutes(server: HttpServer, { notices }: { notices: AgentNoticeLog }) {
  route(server, 'GET /agent-notices', { query: NoticeQuery }, ({ query }) =>
    notices.read(Number(query.after ?? 0) || 0),
  )
}
