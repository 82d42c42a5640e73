/** Where the interface reaches the local service. */
export interface ServiceRuntime {
  url: string
  token: string
  pluginUiUrl: string
}

/** The state of the local service's process, as the shell that supervises it tells its windows. */
export interface RuntimeServiceState {
  status: 'starting' | 'recovering' | 'ready' | 'error' | 'stopped'
  /** One more with each start of a process; states of an older generation are out of date. */
  generation: number
  /** Whether this start followed an earlier one. */
  recovered: boolean
  /** Only while ready. */
  runtime?: ServiceRuntime
  /** The last failure, kept while the next start runs. */
  error?: string
  safeMode?: true
}
