/*
 * Runs one local HTTP server that plays several web search services and picks one by the request's
 * path. A request has to pass three checks in turn: route and method, then key, then the caller's
 * `refuse`. What gets past them is recorded in `queries` and answered with the same given results,
 * put into that service's own shape. Unknown routes are collected as well, and only `close`
 * reports them, so a test has to await it at the end.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

/**
 * The web search services, each below a path with its name:
 *
 *     const search = await startSearchPeer({ key: 'key', results: [{ title: 'Home', url: 'https://a.test/', text: 'Hi' }] })
 *     await fetch(`${search.url}/tavily`, ...)
 */
export interface SearchPeerOptions {
  readonly key: string
  readonly results: readonly SearchResult[]
  /** Turns a request away, for instance because too many were sent. */
  readonly refuse?: (service: string) => { status: number; headers?: Record<string, string> } | undefined
}

interface SearchResult {
  readonly title: string
  readonly url: string
  readonly text: string
}

// biome-ignore lint/suspicious/noExplicitAny: a request of any shape may arrive
type Sent = any

interface Dialect {
  readonly method: 'GET' | 'POST'
  readonly keyHeader: 'x-api-key' | 'authorization'
  /**
   * Takes the parsed JSON body, or the URL's parameters when the body is empty. Its result is
   * recorded as it is, so a falsy entry in `queries` shows that the request lacked something.
   */
  readonly query: (sent: Sent) => unknown
  readonly answer: (results: readonly SearchResult[]) => object
}

const dialects: Readonly<Record<string, Dialect>> = {
  exa: {
    method: 'POST',
    keyHeader: 'x-api-key',
    query: ({ query, contents }) => contents.text && query,
    answer: (results) => ({ requestId: 'r', results: results.map((result) => ({ ...result, id: result.url })) }),
  },
  parallel: {
    method: 'POST',
    keyHeader: 'x-api-key',
    // The objective counts only if it is also one of the search queries: 'a' with ['a', 'b']
    // records 'a', with ['b'] it records false.
    query: ({ objective, search_queries }) => search_queries.includes(objective) && objective,
    answer: (results) => ({
      search_id: 's',
      results: results.map(({ title, url, text }) => ({ title, url, excerpts: [text] })),
    }),
  },
  tavily: {
    method: 'POST',
    keyHeader: 'authorization',
    query: ({ query }) => query,
    answer: (results) => ({
      results: results.map(({ title, url, text }) => ({ title, url, content: text, score: 0.9 })),
    }),
  },
  tinyfish: {
    method: 'GET',
    keyHeader: 'x-api-key',
    query: ({ query }) => query,
    answer: (results) => ({
      results: results.map(({ title, url, text }, index) => ({ position: index + 1, title, url, snippet: text })),
    }),
  },
  firecrawl: {
    method: 'POST',
    keyHeader: 'authorization',
    query: ({ query }) => query,
    answer: (results) => ({
      success: true,
      data: { web: results.map(({ title, url, text }) => ({ title, url, description: text })) },
    }),
  },
}

export async function startSearchPeer({ key, results, refuse }: SearchPeerOptions) {
  const queries: { service: string; query: unknown }[] = []
  const faults: string[] = []
  const server = createServer(async (request, response) => {
    const text = Buffer.concat(await request.toArray()).toString()
    const url = new URL(request.url!, 'http://127.0.0.1')
    // '/tavily' gives 'tavily'. A longer path such as '/tavily/x' gives 'tavily/x', which has no
    // dialect and ends as a fault.
    const service = url.pathname.slice(1)
    const dialect = dialects[service]
    const send = (status: number, body: object, headers = {}) =>
      response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body))
    if (!dialect || request.method !== dialect.method) {
      faults.push(`${request.method} ${request.url}`)
      return send(404, { error: 'Unknown route.' })
    }
    const expectedKey = dialect.keyHeader === 'authorization' ? `Bearer ${key}` : key
    // Node gives header names in lower case, so `keyHeader` must be lower case too. A wrong key is
    // answered but isn't a fault: `close` doesn't throw because of it.
    if (request.headers[dialect.keyHeader] !== expectedKey) return send(401, { error: 'Wrong key.' })
    const refusal = refuse?.(service)
    // Returns before the query is recorded, so a request that is refused once and then repeated
    // appears once in `queries`.
    if (refusal) return send(refusal.status, { error: 'Refused.' }, refusal.headers)
    queries.push({ service, query: dialect.query(text ? JSON.parse(text) : Object.fromEntries(url.searchParams)) })
    send(200, dialect.answer(results))
  })
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    queries: queries as readonly { service: string; query: unknown }[],
    /** Fails when something unknown was asked for. */
    async close() {
      // `server.close` calls back only when no connection is left, so open ones are dropped first.
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
      if (faults.length > 0) throw new Error(`The search services don't know:\n${faults.join('\n')}`)
    },
  }
}
