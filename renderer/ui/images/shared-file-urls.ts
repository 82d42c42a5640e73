import { blobUrl } from '../../client/blob-url.ts'
import { getProjectFileBlob } from '../../client/requests/project-files.ts'

interface SharedFile {
  users: number
  request: AbortController
  result: Promise<string>
}

const files = new Map<string, SharedFile>()

/** One object URL for all who show a revision of a file, such as several viewers of a large 3D model. */
export function retainProjectFileUrl(projectId: string, path: string, revision: unknown) {
  const key = JSON.stringify([projectId, path, revision])
  const known = files.get(key)
  const file = known ?? openFile(projectId, path)
  const forget = () => files.get(key) === file && files.delete(key)
  if (!known) {
    files.set(key, file)
    file.result.catch(forget) // a retry reads it again, though others still show the failure
  }
  file.users += 1

  let retained = true
  const release = () => {
    if (!retained) return
    retained = false
    if (--file.users > 0) return
    forget()
    file.request.abort()
  }
  return { result: file.result, release }
}

function openFile(projectId: string, path: string): SharedFile {
  const request = new AbortController()
  const load = async () => {
    const blob = await getProjectFileBlob(projectId, path, request.signal)
    return blobUrl(blob, request.signal)
  }
  return { users: 0, request, result: load() }
}
