/** How an undo names a node that it may overwrite, among the paths of files. */
export function nodeOnBoard(boardPath: string, nodeId: string): string {
  return `${boardPath}#${nodeId}`
}
