import { AttachmentUpload } from '#shared/agent/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import type { AgentAttachmentStore } from './index.ts'

interface AttachmentServices {
  projects: { get(id: string): ProjectRecord | undefined }
  attachments: AgentAttachmentStore
}

export function attachmentRoutes(server: HttpServer, { projects, attachments }: AttachmentServices) {
  route(
    server,
    'POST /projects/:projectId/attachments',
    { query: AttachmentUpload, takesFile: true, status: 201 },
    ({ params, query, body }) =>
      attachments.store(findProject(projects, params), { ...query, contents: body }).catch(refusedAs(500)),
  )
}
