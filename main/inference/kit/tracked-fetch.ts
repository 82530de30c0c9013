import type { InferenceTelemetry, StreamProgress } from '../../host/ipc/telemetry.ts'
import { filterText } from '../../local-servers/protocol/response-body.ts'
import type { RequestFacts } from './build-telemetry.ts'
import { captureStreamTelemetry } from './stream-telemetry.ts'

export interface OutgoingRequest<Meta> {
  readonly targetUrl: string
  readonly method: string
  readonly headers: Headers
  readonly bodyText?: string
  readonly signal: AbortSignal
  readonly meta: Meta
}

export interface MeasureOptions {
  readonly onTelemetry?: (request: InferenceTelemetry) => void
  readonly onStreamProgress?: (progress: StreamProgress) => void
  readonly isDuzezeActive?: boolean
  /** Default: true. */
  readonly emitFallbackWithoutUsage?: boolean
}

/** Remembers of each request when and for what it was sent, until its answer is there. The engine sends it as it is. */
export function createTrackedFetch<Meta extends RequestFacts>() {
  const sent = new WeakMap<Request, { readonly meta: Meta; readonly startPerfMs: number }>()
  return {
    buildTrackedRequest({ targetUrl, method, headers, bodyText, signal, meta }: OutgoingRequest<Meta>): Request {
      const request = new Request(targetUrl, { method, headers, body: bodyText, signal })
      sent.set(request, { meta, startPerfMs: performance.now() })
      return request
    },

    /** Undefined for a request that was built by somebody else. */
    metaOf: (request: Request): Meta | undefined => sent.get(request)?.meta,

    /** Measures the answer. */
    wrapResponse(request: Request, response: Response, options: MeasureOptions): Response {
      if (!response.ok) return withoutKey(response, request.headers.get('authorization'))
      const { meta, startPerfMs = performance.now() } = sent.get(request) ?? {}
      if (!options.onTelemetry && !options.onStreamProgress) return response
      const { modelId, sessionId, servedName, requestRawBytes, requestWireBytes, requestEncoding, compressMs } =
        meta ?? {}
      return captureStreamTelemetry(response, {
        emitFallbackWithoutUsage: true,
        ...options,
        startPerfMs,
        modelId,
        sessionId,
        servedName,
        requestRawBytes,
        requestWireBytes,
        requestEncoding,
        compressMs,
      })
    },
  }
}

/** Some services repeat the key in a refusal, which is kept and shown. */
export function withoutKey(response: Response, authorization: string | null): Response {
  const key = authorization?.replace(/^Bearer\s+/i, '')
  if (!key) return response
  let refusal = ''
  return filterText(response, {
    take(text) {
      refusal += text
      return ''
    },
    end: () => refusal.replaceAll(key, '[REDACTED]'),
  })
}
