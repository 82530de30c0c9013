import type { JsonRecord } from '#shared/json/fields.ts'

/** What pages may ask of the cloud in the account's name. Everything else that its token opens stays closed to them. */
const openRoutes = [
  /^\/api\/(teams|projects|environments|sessions|mesh|credits)([/?]|$)/,
  /^\/api\/(desktop\/hosts|desktop\/pair|v1\/conversations|xp\/swarm)([/?]|$)/,
  /^\/api\/v1\/credits\/ledger(\?|$)/,
  /^\/api\/desktop\/token$/,
]
/** A model takes its time. */
const completionRoute = '/api/v1/chat/completions'
const completionLimit = 90_000

/** By this one route the cloud does everything, so its actions are listed. */
const actionRoute = '/api/v1/invoke'
const openActions = [
  'vantrel.agent_session.fork',
  'vantrel.agent_session.waiting_list',
  'vantrel.agent_session.waiting_enqueue',
  'vantrel.agent_session.waiting_move',
  'vantrel.agent_session.waiting_remove',
  'vantrel.access_request.list',
  'vantrel.access_request.decide',
  'vantrel.access_request.resume',
  'vantrel.browser.pending_approvals',
  'vantrel.browser.resolve_approval',
  'vantrel.rsi.start',
  'vantrel.rsi.pause',
  'vantrel.rsi.resume',
  'vantrel.rsi.status',
  'vantrel.rsi.guard.configure_cutoff',
]

const methods = ['GET', 'POST', 'PATCH', 'PUT', 'DELETE']

export interface ProxiedRequest {
  readonly method: string
  readonly path: string
  /** Milliseconds; undefined for the usual time. */
  readonly limit: number | undefined
}

/** The request as it goes to the cloud, or the reason why it doesn't. */
export function proxiedRequest(
  origin: string,
  givenMethod: string,
  givenPath: string,
  body?: JsonRecord,
): ProxiedRequest | string {
  const method = givenMethod.trim().toUpperCase()
  if (!methods.includes(method)) return 'Unsupported HTTP method.'
  const path = resolvePath(origin, givenPath.trim())
  if (!path || !isOpen(method, path, body)) return 'Disallowed API path.'
  return { method, path, limit: path === completionRoute ? completionLimit : undefined }
}

/** The path as it will be sent, with nothing in it that a server could read as another one. */
function resolvePath(origin: string, path: string): string | null {
  if (/\.\.|%2e|\/\/|\s/i.test(path)) return null
  const url = URL.parse(path, origin)
  return url?.origin === origin ? url.pathname + url.search : null
}

function isOpen(method: string, path: string, body?: JsonRecord): boolean {
  if (path === '/api/web/fetch') return method === 'POST'
  if (path === actionRoute) return method === 'POST' && openActions.some((action) => action === body?.action)
  return path === completionRoute || openRoutes.some((route) => route.test(path))
}
