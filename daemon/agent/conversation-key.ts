/** The key of every per-conversation map. */
export function conversationKey(projectId: string, conversationId: string): string {
  return `${projectId}:${conversationId}`
}

export function isKeyOfProject(key: string, projectId: string): boolean {
  return key.startsWith(`${projectId}:`)
}
