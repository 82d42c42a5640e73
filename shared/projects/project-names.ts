export function defaultProjectName(type: string): string {
  return type === 'asset-canvas' ? 'Untitled asset canvas' : 'Untitled project'
}
