/** "brivalto-diagnostics-20261021-080000.zip", in UTC. */
export function diagnosticsFileName(time: Date): string {
  const [date, clock] = time.toISOString().split('T') as [string, string]
  return `brivalto-diagnostics-${date.replaceAll('-', '')}-${clock.slice(0, 8).replaceAll(':', '')}.zip`
}
