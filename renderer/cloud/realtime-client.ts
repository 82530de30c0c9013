import { ConvexClient } from 'convex/browser'
import { makeFunctionReference } from 'convex/server'
import type { JsonRecord } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'

/** A connection to the realtime backend. It comes back by itself when the network does. */
export class RealtimeClient {
  readonly #client: ConvexClient

  /** `onRefused` is called when the backend gets no token any more that it takes. */
  constructor(url: string, fetchToken: (forceRefresh: boolean) => Promise<string | null>, onRefused: () => void) {
    this.#client = new ConvexClient(url, {
      skipConvexDeploymentUrlCheck: true,
      unsavedChangesWarning: false,
      initialAuthTokenReuse: true,
      logger: false,
    })
    this.#client.setAuth(
      ({ forceRefreshToken }) => fetchToken(forceRefreshToken),
      (isAuthenticated) => isAuthenticated || onRefused(),
    )
  }

  get isConnected(): boolean {
    return !this.#client.closed && this.#client.connectionState().isWebSocketConnected
  }

  /** Hears the value of a query, now and after every change, or that it fails. Call the result to end it. */
  follow(path: string, args: JsonRecord, hear: (value: unknown) => void, onFailure?: () => void): () => void {
    return this.#client.onUpdate(makeFunctionReference<'query'>(path), args, hear, (error) => {
      logNonFatalError('page/cloud', error, path)
      onFailure?.()
    })
  }

  close(): void {
    void this.#client.close()
  }
}
