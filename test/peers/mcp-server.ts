/*
 * Answers JSON-RPC messages of the Model Context Protocol with canned results, over HTTP or over
 * standard input and output. Both ways end in `answer`, which keeps no state; what differs between
 * versions of the protocol is decided there by the version it is given. The HTTP server puts its
 * checks in front: sign-in pages, then the token, then the session, then the version. Sign-in and
 * server share one set of access tokens, so a token works as soon as it is granted.
 */
import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createInterface } from 'node:readline'

/**
 * An MCP server with a few tools. Run as a program it speaks over its standard streams, with the version of the
 * protocol that is given as argument; `startMcpPeer` starts one that speaks streamable HTTP.
 */
export interface McpPeerOptions {
  readonly version?: string
  /** Turned away without it. */
  readonly token?: string
  /** People sign in here, and their tokens are taken too. */
  readonly signIn?: boolean
}

const latestVersion = '2025-11-25'
/** From this version on there are no greetings and sessions. */
const withoutGreeting = '2026-07-28'

const inputSchema = { type: 'object', properties: { text: { type: 'string' } } }
const tools = [
  { name: 'echo', description: 'Says it again.', annotations: { readOnlyHint: true }, inputSchema },
  { name: 'send_note', description: 'Sends it to everybody.', inputSchema },
  { name: 'draw.dot', inputSchema },
  { name: 'fail', inputSchema },
  { name: 'mumble', description: 'Gives an answer that is none.', inputSchema },
  { name: 'explain_to_everybody_who_asks_why_some_names_are_too_long_for_some', inputSchema },
  { name: 'leave', description: 'Ends the server.', inputSchema },
]

// biome-ignore lint/suspicious/noExplicitAny: a message of any shape may arrive
type Message = any

/** The answer to one message; undefined for those that want none. */
function answer({ id, method, params }: Message, version: string): object | undefined {
  // A message without an id is a notification: HTTP answers it with a bare 202, standard output
  // stays silent. An id of 0 still gets its answer.
  if (id === undefined) return undefined
  const result = (result: object) => ({ jsonrpc: '2.0', id, result })
  const error = (code: number, message: string) => ({ jsonrpc: '2.0', id, error: { code, message } })
  const text = (text: string) => ({ content: [{ type: 'text', text }] })
  const capabilities = { tools: {} }
  const serverInfo = { name: 'peer', version: '1' }
  switch (method) {
    case 'initialize':
      // The two ways to open exclude each other: a version has either `initialize` or
      // `server/discover`, and the other is an unknown method.
      if (version === withoutGreeting) return error(-32601, 'Method not found')
      return result({ protocolVersion: version, capabilities, serverInfo })
    case 'server/discover':
      if (version !== withoutGreeting) return error(-32601, 'Method not found')
      return result({
        resultType: 'complete',
        supportedVersions: [version],
        capabilities,
        ttlMs: 0,
        cacheScope: 'private',
        _meta: { 'io.modelcontextprotocol/serverInfo': serverInfo },
      })
    case 'tools/list':
      return result({
        tools,
        ...(version === withoutGreeting && { resultType: 'complete', ttlMs: 0, cacheScope: 'private' }),
      })
    case 'tools/call':
      if (params.name === 'echo') return result(text(params.arguments.text))
      if (params.name === 'send_note') return result(text('Sent.'))
      if (params.name === 'fail') return result({ ...text('It does not work.'), isError: true })
      // Has neither `result` nor `error`, yet is an object, so it is sent like a real answer.
      if (params.name === 'mumble') return { jsonrpc: '2.0', id }
      // Ends the whole process before any answer is sent; over HTTP that is the process which
      // called `startMcpPeer`.
      if (params.name === 'leave') process.exit(3)
      if (params.name === 'draw.dot') {
        return result({
          content: [{ type: 'image', data: Buffer.from('dot').toString('base64'), mimeType: 'image/png' }],
        })
      }
  }
  // Unknown tools fall out of the switch and end here too, as in "Unknown: tools/call nope".
  return error(-32602, `Unknown: ${method} ${params?.name}`)
}

/** Signs in everybody who comes, at once. Clients register first, and prove that they began what they end. */
function signInPages(grants: Set<string>) {
  const clients = new Map<string, readonly string[]>()
  // Keeps the query of each authorization request under its code, for `/token` to compare with.
  const codes = new Map<string, URLSearchParams>()
  const renewals = new Set<string>()
  // The lifetime is only told to the client: no timer here takes the access token out of `grants`.
  const grant = () => {
    const [access_token, refresh_token] = [randomUUID(), randomUUID()]
    grants.add(access_token)
    renewals.add(refresh_token)
    return { access_token, refresh_token, token_type: 'Bearer', expires_in: 3600 }
  }
  /** What a path answers: an object, an address to go on to, or nothing when the request is wrong. */
  return ({ origin, pathname, searchParams: asked }: URL, body: string): object | string | undefined => {
    const form = new URLSearchParams(body)
    const code = codes.get(form.get('code') ?? '')
    switch (pathname) {
      case '/.well-known/oauth-protected-resource/mcp':
        return { resource: `${origin}/mcp`, authorization_servers: [origin], scopes_supported: ['tools'] }
      case '/.well-known/oauth-authorization-server':
        return {
          issuer: origin,
          authorization_endpoint: `${origin}/authorize`,
          token_endpoint: `${origin}/token`,
          registration_endpoint: `${origin}/register`,
        }
      case '/register': {
        const client_id = randomUUID()
        clients.set(client_id, JSON.parse(body).redirect_uris)
        return { client_id }
      }
      case '/authorize': {
        const back = asked.get('redirect_uri') ?? ''
        // The address must equal a registered one exactly, or an unchecked address would be sent
        // the code.
        if (!clients.get(asked.get('client_id') ?? '')?.includes(back)) return undefined
        const given = randomUUID()
        codes.set(given, asked)
        return `${back}?${new URLSearchParams({ code: given, state: asked.get('state') ?? '' })}`
      }
      case '/token': {
        if (form.get('grant_type') === 'refresh_token') {
          // `delete` is true only the first time, so a refresh token works once and is replaced by
          // the new pair.
          return renewals.delete(form.get('refresh_token') ?? '') ? grant() : undefined
        }
        const proof = createHash('sha256')
          .update(form.get('code_verifier') ?? '')
          .digest('base64url')
        // With an unknown code the right side is undefined while a missing form field is null, so
        // the comparison fails. A field that is missing on both sides counts as the same.
        const isSame = ['client_id', 'redirect_uri', 'resource'].every((name) => form.get(name) === code?.get(name))
        // Used up before the outcome is known, so a failed attempt costs the code as well.
        codes.delete(form.get('code') ?? '')
        return isSame && proof === code?.get('code_challenge') ? grant() : undefined
      }
    }
  }
}

export async function startMcpPeer({ version = latestVersion, token, signIn }: McpPeerOptions = {}) {
  const sessions = new Set<string>()
  const faults: string[] = []
  // `signInPages` adds to this same set, and callers get it too: deleting a token from it makes
  // the next request with that token end in 401.
  const grants = new Set(token ? [token] : [])
  const signInPage = signInPages(grants)
  const server = createServer(async (request, response) => {
    const { authorization, 'mcp-session-id': session, 'mcp-protocol-version': spoken } = request.headers
    const body = Buffer.concat(await request.toArray()).toString()
    const refuse = (status: number) => response.writeHead(status).end()
    const address = new URL(request.url ?? '', `http://${request.headers.host}`)
    // Comes before the token check, since a client that signs in has no token yet.
    if (signIn && address.pathname !== '/mcp') {
      const page = signInPage(address, body)
      if (typeof page === 'string') return response.writeHead(302, { location: page }).end()
      if (!page) return refuse(address.pathname === '/token' ? 400 : 404)
      return response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(page))
    }
    if ((token || signIn) && !grants.has(authorization?.replace('Bearer ', '') ?? '')) return refuse(401)
    // Without the header this looks for the text "undefined", which is never a session id, and
    // gives 404.
    if (request.method === 'DELETE') return refuse(sessions.delete(String(session)) ? 204 : 404)
    if (request.method !== 'POST') return refuse(405)

    const message: Message = JSON.parse(body)
    const greets = message.method === 'initialize'
    // After `forgetSessions` this 404 tells a client to greet again; the greeting itself is let
    // through, as it has no session yet.
    if (!greets && version !== withoutGreeting && !sessions.has(String(session))) return refuse(404)
    // A greeting is exempt because its answer is what tells the client the version to put in this
    // header.
    if (!greets && spoken !== version) {
      faults.push(`${message.method} in version ${spoken}`)
      return refuse(400)
    }
    const reply = answer(message, version)
    if (!reply) return refuse(202)
    const headers: Record<string, string> = {}
    // A refused greeting carries `error` instead and opens no session.
    if (greets && 'result' in reply) {
      headers['mcp-session-id'] = randomUUID()
      sessions.add(headers['mcp-session-id'])
    }
    // Tool calls are answered as a stream of one event, other methods as plain JSON, so a client
    // has to read both. The session header is needed only in the plain branch, where greetings go.
    if (message.method !== 'tools/call') {
      response.writeHead(200, { ...headers, 'content-type': 'application/json' }).end(JSON.stringify(reply))
    } else response.writeHead(200, { 'content-type': 'text/event-stream' }).end(`data: ${JSON.stringify(reply)}\n\n`)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`,
    /** As if the server had been started anew. */
    forgetSessions: () => sessions.clear(),
    /** Tokens that it takes now. */
    grants,
    /** How many clients are connected. */
    sessions: () => sessions.size,
    /** Fails when a client spoke another version than was agreed. */
    async close() {
      // Connections that are still open would otherwise keep `close` waiting.
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
      if (faults.length > 0) throw new Error(`The MCP server refused:\n${faults.join('\n')}`)
    },
  }
}

// Only when run directly, so that importing `startMcpPeer` doesn't begin to read standard input.
if (import.meta.main) {
  const version = process.argv[2] ?? latestVersion
  console.log('Welcome to the peer!', { version }) // no messages, but many servers do it
  // Begins like a message, but its key is printed without quotes, so it doesn't parse as JSON.
  console.log({ version })
  for await (const line of createInterface({ input: process.stdin })) {
    const reply = answer(JSON.parse(line), version)
    if (reply) process.stdout.write(`${JSON.stringify(reply)}\n`)
  }
}
