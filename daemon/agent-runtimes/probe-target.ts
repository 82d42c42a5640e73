/** A tool that is started only to be asked something, in a private folder that the caller removes. */
export interface ProbeTarget {
  binaryPath: string
  env: Record<string, string>
  privateDirectory: string
}
