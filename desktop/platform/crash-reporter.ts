/** The reporter collects all of these by default; headers and local variables would hold the service's token. */
export const NO_PERSONAL_DATA = {
  includeServerName: false,
  dataCollection: {
    userInfo: false,
    cookies: false,
    httpHeaders: false,
    httpBodies: [],
    urlQueryParams: false,
    stackFrameVariables: false,
  },
}

interface Transport<Envelope> {
  send(envelope: Envelope): PromiseLike<object>
  flush(timeout?: number): PromiseLike<boolean>
}

interface Client {
  getOptions(): { enabled?: boolean }
}

/**
 * Switches the client off before the other integrations are set up. They still install their handlers, so that turning
 * usage data on needs no restart, and crash dumps of earlier runs are dropped while it is off.
 */
export function usageDataIntegration(isAllowed: () => boolean) {
  return { name: 'BrivaltoUsageData', beforeSetup: (client: Client) => setEnabled(client, isAllowed()) }
}

export function setEnabled(client: Client | undefined, enabled: boolean) {
  if (client) client.getOptions().enabled = enabled
}

/** Asks at the moment of sending, so that a report queued before an opt-out isn't sent after it. */
export function gatedTransport<Envelope>(
  transport: Transport<Envelope>,
  mayUpload: () => boolean | Promise<boolean>,
): Transport<Envelope> {
  return {
    send: async (envelope) => ((await mayUpload()) ? await transport.send(envelope) : {}),
    flush: (timeout) => transport.flush(timeout),
  }
}
