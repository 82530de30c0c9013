export interface UpstreamHeaders {
  /** The engine knows only a placeholder for the key. */
  readonly stripAuthorization?: boolean
  /** With or without "Bearer" before it. */
  readonly apiKey?: string | null
  readonly setStreamAcceptHeader?: boolean
  readonly isStream?: boolean
  readonly ensureJsonContentType?: boolean
  readonly hasBody?: boolean
  /** Who is asking. */
  readonly clientHeader?: string
}

export function buildUpstreamHeaders(given: Headers, options: UpstreamHeaders): Headers {
  const headers = new Headers(given)
  // The body may be another one now.
  headers.delete('content-length')
  if (options.stripAuthorization) headers.delete('authorization')
  const key = options.apiKey?.trim()
  // The refusal of such a header would repeat it.
  if (key && !/^[ -~]+$/.test(key))
    throw new Error('The API key holds a line break, or a letter that no key has. Enter it anew.')
  if (key) headers.set('authorization', /^bearer /i.test(key) ? key : `Bearer ${key}`)
  if (options.setStreamAcceptHeader && options.isStream) headers.set('accept', 'text/event-stream')
  if (options.ensureJsonContentType && options.hasBody && !headers.has('content-type')) {
    headers.set('content-type', 'application/json')
  }
  if (options.clientHeader) headers.set('x-vantrel-client', options.clientHeader)
  return headers
}

/** For a question beside a turn, such as a summary: our own server doesn't keep on the disk what it reads for it. */
export function asideHeaders(given: Headers): Headers {
  const headers = new Headers(given)
  headers.set('x-vantrel-aside', '1')
  return headers
}
