declare global {
  /** The projects whose boards open in the operation-based editor. Only tests set it, before the canvas is shown. */
  var operationBoardProjects: readonly string[] | undefined
}

export function usesOperationBoard(projectId: string): boolean {
  return globalThis.operationBoardProjects?.includes(projectId) ?? false
}
