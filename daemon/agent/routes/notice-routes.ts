import Type from 'typebox'
import type { HttpServer } from '../../core/http/http-server.ts'
import type { AgentNoticeLog } from '../agent-notices.ts'

/** What the shell and the sidebar ask again and again: is there anything to tell the person? */
export function noticeRoutes(server: HttpServer, { notices }: { notices: AgentNoticeLog }) {
  const schema = { querystring: Type.Object({ after: Type.Optional(Type.Unknown()) }) }
  server.get('/agent-notices', { schema }, ({ query }) => notices.read(Number(query.after ?? 0) || 0))
}
