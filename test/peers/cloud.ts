import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

/**
 * The cloud's HTTP interface and the sign-in provider behind it. Everybody has an account; "ada@example.org" is who uses the
 * provider. The program finds it by `VANTREL_API_ORIGIN`. The code in every mail is 123456; a refresh token is good for one
 * use.
 */
export interface CloudPeerOptions {
  /**
   * Answers for who is signed in, by "METHOD /path". A function is given the request. A path that ends in `*` stands for
   * all that differ in their last part, which the function gets, too.
   */
  readonly routes?: Readonly<Record<string, unknown>>
  /** Sees each request first. What it gives is the answer; `lost` drops the connection. */
  readonly intercept?: (request: CloudRequest) => CloudReply | undefined | Promise<CloudReply | undefined>
  /** Seconds. */
  readonly tokenLifetime?: number
}

export interface CloudRequest {
  /** "METHOD /path", with the query. */
  readonly route: string
  readonly token: string | undefined
  readonly idempotencyKey: string | undefined
  // biome-ignore lint/suspicious/noExplicitAny: a test looks at whatever was sent
  readonly body: any
}

export type CloudReply =
  'lost' | { readonly status: number; readonly json?: unknown; readonly headers?: Record<string, string> }

/** What every page with an account asks for; most tests have nothing there. */
const usual: Readonly<Record<string, unknown>> = {
  ...Object.fromEntries(
    ['credits/status', 'desktop/hosts', 'environments', 'projects', 'teams'].map((name) => [`GET /api/${name}`, {}]),
  ),
  // Brings a chat back into the list in which something was said long before it gets here.
  'PATCH /api/v1/conversations/*/meta': {},
  // Opens a connection for the first prompt.
  'OPTIONS /api/v1/inference': {},
}

/** Pages ask for it with every conversation that they open. */
const waitingList = 'vantrel.agent_session.waiting_list'
const nothingWaits = { result: { waiting_revision: 0, up_now: [], up_next: [] } }

const code = '123456'

function personOf(email: string) {
  const name = email.replace(/@.*/, '')
  const label = name.charAt(0).toUpperCase() + name.slice(1)
  return { account: `acc_${name}`, email, label, workos_user_id: `user_${name}` }
}
const digest = (text: string) => createHash('sha256').update(text).digest('base64url')

export type CloudPeer = Awaited<ReturnType<typeof startCloudPeer>>

export async function startCloudPeer({ routes = {}, intercept, tokenLifetime = 3600 }: CloudPeerOptions = {}) {
  const requests: CloudRequest[] = []
  const faults: string[] = []
  /** Whose tokens are good. */
  const good = new Map<string, string>()
  let sessions = 0
  let challenge = ''

  function openSession(email = 'ada@example.org') {
    const [access_token, refresh_token] = [`access-${++sessions}`, `refresh-${sessions}`]
    good.set(access_token, email).set(refresh_token, email)
    const { account, label, workos_user_id: id } = personOf(email)
    return {
      status: 200,
      json: { access_token, refresh_token, expires_in: tokenLifetime, account, user: { id, email, label } },
    }
  }

  const refuse = (status: number, error: string) => ({ status, json: { error } })

  /** What needs no account. */
  const open: Record<string, (body: CloudRequest['body'], query: URLSearchParams) => CloudReply> = {
    'POST /api/auth/workos/magic/start': ({ email }) => ({ status: 200, json: { ok: true, pending: digest(email) } }),
    'POST /api/auth/workos/magic/verify': (body) =>
      body.code === code && body.pending === digest(body.email) ? openSession(body.email) : refuse(400, 'Wrong code.'),
    'GET /api/auth/workos/config': () => ({ status: 200, json: { enabled: true, client_id: 'client_1' } }),
    'GET /api/auth/workos/callback'(_, query) {
      const port = query.get('state')?.split(':')[1]
      return { status: 302, headers: { location: `http://127.0.0.1:${port}/callback?${query}` } }
    },
    'POST /api/auth/workos/exchange': (body) =>
      body.code === code && digest(body.code_verifier) === challenge ? openSession() : refuse(400, 'Wrong code.'),
    'POST /api/auth/refresh'({ refresh_token }) {
      const email = good.get(refresh_token)
      return good.delete(refresh_token) ? openSession(email) : refuse(401, 'This session has ended.')
    },
  }

  function answer({ route, token, body }: CloudRequest, path: string, query: URLSearchParams): CloudReply {
    if (open[path]) return open[path](body, query)
    if (!token) faults.push(`${route} without a token`)
    const email = token && good.get(token)
    if (!token || !email) return refuse(401, 'Log in first.')
    if (path === 'GET /api/auth/account') return { status: 200, json: { logged_in: true, ...personOf(email) } }
    if (path === 'POST /api/auth/logout') return { status: good.delete(token) ? 200 : 401 }
    const last = path.slice(path.lastIndexOf('/') + 1)
    const given =
      routes[path] ??
      routes[path.replace(/[^/]*$/, '*')] ??
      usual[path.replace(/[^/]+(?=\/meta$)/, '*')] ??
      (body?.action === waitingList ? nothingWaits : undefined)
    if (given !== undefined)
      return { status: 200, json: typeof given === 'function' ? given(body, query, last) : given }
    // This, too; most tests have no backend that it would be good for.
    if (path === 'POST /api/auth/sync-token') return refuse(503, 'There is nothing to sync with.')
    faults.push(route)
    return refuse(404, 'Unknown route.')
  }

  const server = createServer(async (incoming, response) => {
    const text = Buffer.concat(await incoming.toArray()).toString()
    const { pathname, searchParams } = new URL(incoming.url ?? '', 'http://peer')
    const request: CloudRequest = {
      route: `${incoming.method} ${incoming.url}`,
      token: incoming.headers.authorization?.replace('Bearer ', ''),
      idempotencyKey: incoming.headers['idempotency-key']?.toString(),
      body: text ? JSON.parse(text) : undefined,
    }
    requests.push(request)
    const reply = (await intercept?.(request)) ?? answer(request, `${incoming.method} ${pathname}`, searchParams)
    if (reply === 'lost') return response.destroy()
    response
      .writeHead(reply.status, { 'content-type': 'application/json', ...reply.headers })
      .end(reply.json === undefined ? '' : JSON.stringify(reply.json))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')

  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests: requests as readonly CloudRequest[],
    /** The routes that were asked, in order. */
    routes: () => requests.map(({ route }) => route),
    /** A session like every sign-in begins one, for tests that start with it. */
    signIn: () => openSession().json,
    /** What the cloud does when it ends every session: no token is good any more. */
    revoke: () => good.clear(),
    /**
     * Does what the person's browser does with the address of the sign-in page, and gives the text of the last page.
     * `result` is what the provider sends back.
     */
    async browse(address: string, result: Record<string, string> = { code }): Promise<string> {
      const { searchParams: asked } = new URL(address)
      challenge = asked.get('code_challenge') ?? ''
      const back = new URLSearchParams({ state: asked.get('state') ?? '', ...result })
      const page = await fetch(`${asked.get('redirect_uri')}?${back}`)
      return page.text()
    },
    /** Fails when something was asked that the cloud doesn't know. */
    async close() {
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
      if (faults.length > 0) throw new Error(`The cloud refused:\n${faults.join('\n')}`)
    },
  }
}
