/*
 * Pauses requests in the browser and decides what each one gets. A request not yet sent goes to
 * the handler of its scheme or on to the network; one that a server has answered may have its
 * headers changed on the way to the page. Documents also pass the guard, which can refuse them,
 * delay them and learn their status. A scheme has to be declared before it is handled, and before
 * connecting if its permissions are to be granted.
 */
import { type Pipe, type Session, TargetGone } from './browser/pipe.ts'
import type { HeaderEntry, PausedRequest } from './browser/protocol.ts'
import { fetchFile } from './fetch-file.ts'
import type { ShellSchemes } from './types.ts'
import { toAppUrl, toBrowserPolicy, toBrowserUrl } from './urls.ts'

type Handler = Parameters<ShellSchemes['handle']>[1]
type HeaderChange = (url: string, headers: Headers) => void

/**
 * For a document of the application the order is admits, prepared, answered. One from the network
 * meets the first two before it is sent and the last when its answer arrives.
 */
interface Guard {
  /** Whether a frame may get the document that it asks for. */
  admits(request: PausedRequest): boolean
  /** Resolves when a frame's next document may run. */
  prepared(frameId: string): Promise<void>
  /** Told of the HTTP status of each document. */
  answered(frameId: string, url: string, status: number): void
}

interface Answer {
  status: number
  headers: Headers
  body: Buffer
}

/** What the application's own pages may do without a question. Without the last two they can't reach this computer. */
const permissions = ['notifications', 'microphone', 'loopback-network', 'local-network']
const longestAnswer = 64 * 1024 * 1024
const policyHeaders = new Set(['content-security-policy', 'content-security-policy-report-only'])

/** Answers the requests to the application's own addresses. They never reach the network. */
export class Schemes implements ShellSchemes {
  readonly fetchFile = fetchFile
  readonly #guard: Guard
  readonly #declared = new Map<string, { host: string; fetch: boolean }>()
  readonly #handlers = new Map<string, Handler>()
  readonly #headerChanges: { prefixes: string[]; change: HeaderChange }[] = []
  /**
   * Null until connect; header changes registered before then wait for its first interception.
   */
  #browser: Session | null = null

  constructor(guard: Guard) {
    this.#guard = guard
  }

  declare(schemes: { scheme: string; host: string; fetch?: boolean }[]): void {
    for (const { scheme, host, fetch = false } of schemes) this.#declared.set(scheme, { host, fetch })
  }

  isHandled(scheme: string): boolean {
    return this.#handlers.has(scheme)
  }

  /**
   * A later handler for the same scheme replaces the earlier one.
   */
  handle(scheme: string, handler: Handler): void {
    if (!this.#declared.has(scheme)) throw new Error(`The scheme ${scheme} has not been declared.`)
    this.#handlers.set(scheme, handler)
  }

  onHeaders(prefixes: string[], change: HeaderChange): void {
    this.#headerChanges.push({ prefixes, change })
    // The new prefixes need patterns of their own, so the whole list is sent again.
    if (this.#browser) void this.#intercept(this.#browser)
  }

  connect({ browser }: Pipe): Promise<void> {
    this.#browser = browser
    // Listening starts before interception is enabled, so no paused request goes unheard.
    browser.on('Fetch.requestPaused', (request) => {
      // Only a request paused at its response carries a status or an error reason.
      const isAnswer = request.responseStatusCode !== undefined || request.responseErrorReason !== undefined
      const done = isAnswer ? this.#passAnswer(browser, request) : this.#answer(browser, request)
      done.catch((error) => {
        if (error instanceof TargetGone) return
        console.error(`${request.request.url} could not be loaded. ${error instanceof Error ? error.message : error}`)
        // A paused request waits until it gets a reply, so a failure here has to end it.
        browser.tell('Fetch.failRequest', { requestId: request.requestId, errorReason: 'Failed' })
      })
    })
    this.#grantPermissions(browser)
    void new Request('about:blank') // Node loads its part for requests with the first one; now there is time for it
    return this.#intercept(browser)
  }

  #grantPermissions(browser: Session): void {
    for (const [scheme, { host, fetch }] of this.#declared) {
      const origin = toBrowserUrl(`${scheme}://${host}`)
      for (const name of fetch ? permissions : []) {
        // Older browsers don't know all of them, and don't ask for those either.
        browser.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin }).catch(() => {})
      }
    }
  }

  #intercept(browser: Session): Promise<void> {
    const own = [...this.#declared.keys()].map((scheme) => ({ urlPattern: `https://*.${scheme}.localhost/*` }))
    const foreign = this.#headerChanges
      .flatMap(({ prefixes }) => prefixes)
      .filter((prefix) => toBrowserUrl(prefix) === prefix)
    const answers = foreign.map((prefix) => ({ urlPattern: `${prefix}*`, requestStage: 'Response' }))
    // Documents from anywhere pause at both stages, since the guard judges the request and hears
    // the status.
    const documents = { urlPattern: '*', resourceType: 'Document' }
    return browser.send('Fetch.enable', {
      patterns: [...own, documents, { ...documents, requestStage: 'Response' }, ...answers],
    })
  }

  async #answer(browser: Session, paused: PausedRequest): Promise<void> {
    const { requestId, frameId, resourceType } = paused
    const isDocument = resourceType === 'Document'
    if (isDocument && !this.#guard.admits(paused)) {
      return browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    }
    const url = toAppUrl(paused.request.url)
    // Begun before the handler is asked, so the two waits overlap; the document is delivered only
    // when both are over.
    const prepared = isDocument ? this.#guard.prepared(frameId) : undefined
    // An address that translates to itself isn't the application's, so it goes on to the network.
    if (url === paused.request.url) {
      await prepared
      return browser.tell('Fetch.continueRequest', { requestId })
    }
    const { status, headers, body } = await this.#ask(url, paused)
    await prepared
    // The prefixes are compared with the application's form of the address here, not with the
    // browser's.
    this.#changeHeaders(url, headers)
    if (isDocument) this.#guard.answered(frameId, url, status)
    browser.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: toEntries(headers),
      body: body.toString('base64'),
    })
  }

  async #ask(url: string, { request }: PausedRequest): Promise<Answer> {
    // The protocol ends in a colon: "app:" becomes "app".
    const handler = this.#handlers.get(new URL(url).protocol.slice(0, -1))
    if (!handler) return { status: 404, headers: new Headers(), body: Buffer.alloc(0) }
    try {
      const { method, headers, postDataEntries } = request
      // Stays undefined when nothing was posted, because Request throws if a GET has a body, even
      // an empty one.
      const sent = postDataEntries?.map(({ bytes = '' }) => Buffer.from(bytes, 'base64'))
      const response = await handler(new Request(url, { method, headers, body: sent && Buffer.concat(sent) }))
      const body = Buffer.from(await response.arrayBuffer())
      // Exactly 67,108,864 bytes still pass. One more throws, which the catch below turns into a
      // 500.
      if (body.length > longestAnswer) throw new Error('The answer is too long; it has to be read in ranges.')
      // A copy, because the headers of a fetched response are immutable and #changeHeaders may
      // write to them.
      return { status: response.status, headers: new Headers(response.headers), body }
    } catch (error) {
      console.error(`${url} could not be answered. ${error instanceof Error ? error.message : error}`)
      return { status: 500, headers: new Headers(), body: Buffer.alloc(0) }
    }
  }

  /** What a server has answered to a page from elsewhere. */
  async #passAnswer(browser: Session, paused: PausedRequest): Promise<void> {
    const { requestId, frameId, resourceType, request, responseStatusCode, responseHeaders = [] } = paused
    if (responseStatusCode === undefined) {
      browser.tell('Fetch.continueRequest', { requestId }) // it fails as it would have done
      return
    }
    const isDocument = resourceType === 'Document'
    if (isDocument) this.#guard.answered(frameId, request.url, responseStatusCode)
    // With no change registered for the address, the answer goes on with its headers exactly as
    // the server sent them.
    if (!this.#changesHeaders(request.url)) {
      browser.tell('Fetch.continueResponse', { requestId })
      return
    }
    const headers = readHeaders(responseHeaders)
    this.#changeHeaders(request.url, headers)
    const answer = { requestId, responseCode: responseStatusCode, responseHeaders: toEntries(headers) }
    // A redirect has no body to read, so a document with 302 continues here while one with 200
    // goes on below.
    if (!isDocument || isRedirect(responseStatusCode)) {
      browser.tell('Fetch.continueResponse', answer)
      return
    }
    // The browser has read a document's policy by now, and reads a new one only in an answer of our own.
    const { body, base64Encoded } = await browser.send('Fetch.getResponseBody', { requestId })
    // The body has to be sent as base64, so one that came as plain text is encoded first.
    browser.tell('Fetch.fulfillRequest', {
      ...answer,
      body: base64Encoded ? body : Buffer.from(body).toString('base64'),
    })
  }

  #changesHeaders(url: string): boolean {
    return this.#headerChanges.some(({ prefixes }) => prefixes.some((prefix) => url.startsWith(prefix)))
  }

  #changeHeaders(url: string, headers: Headers): void {
    // Changes run in the order of their registration, and each sees what the earlier ones left.
    for (const { prefixes, change } of this.#headerChanges) {
      if (prefixes.some((prefix) => url.startsWith(prefix))) change(url, headers)
    }
  }
}

/** Servers send much that `Headers` refuses. */
function readHeaders(entries: HeaderEntry[]): Headers {
  const headers = new Headers()
  for (const { name, value } of entries) {
    try {
      // Appending keeps repeated headers such as set-cookie, where setting would leave only the
      // last.
      headers.append(name, value)
    } catch {
      // A header that isn't valid means nothing to the browser either.
    }
  }
  return headers
}

function toEntries(headers: Headers): HeaderEntry[] {
  // Headers gives its names in lower case, so they match policyHeaders however the server wrote
  // them. Repeated headers come out joined by commas, except set-cookie, which keeps one entry for
  // each.
  return [...headers].map(([name, value]) => ({
    name,
    value: policyHeaders.has(name) ? toBrowserPolicy(value) : value,
  }))
}

function isRedirect(status: number): boolean {
  // The whole range counts, so 304 does too.
  return status >= 300 && status < 400
}
