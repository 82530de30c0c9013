import { parseRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'

/** Where the person works in the cloud, as this browser remembers it for the account that it has last followed. */
export interface WorkspaceContext {
  readonly activeTeamId: string | null
  readonly activeProjectId: string | null
  readonly activeEnvId: string | null
  readonly accountId: string | null
}

const ACCOUNT_KEY = 'vantrel_last_sync_account_v1'
const CONTEXT_KEY = 'vantrel_workspace_context_v1'
const ENVIRONMENTS_KEY = 'vantrel_session_env_v1'
const MOST_SESSIONS = 64

const read = (key: string): string => {
  try {
    return localStorage.getItem(key) ?? ''
  } catch {
    return '' // the page may not store anything
  }
}

/** Null forgets it. */
function write(key: string, text: string | null): void {
  try {
    if (text) localStorage.setItem(key, text)
    else localStorage.removeItem(key)
  } catch {
    // The page goes on without it.
  }
}

const textOrNull = (value: unknown) => trimmedTextOf(value) ?? null

export const readLastSyncAccountId = (): string | null => textOrNull(read(ACCOUNT_KEY))
export const writeLastSyncAccountId = (accountId: string | null): void => write(ACCOUNT_KEY, textOrNull(accountId))

/** Without an account id, of whichever account it is. */
export function readWorkspaceContext(accountId?: string | null): WorkspaceContext {
  const told = ofAccount(parseRecord(read(CONTEXT_KEY)), accountId)
  return {
    activeTeamId: textOrNull(told?.activeTeamId),
    activeProjectId: textOrNull(told?.activeProjectId),
    activeEnvId: textOrNull(told?.activeEnvId),
    accountId: textOrNull(told?.accountId),
  }
}

/** An environment that isn't given stays. */
export function persistWorkspaceContext(
  context: Pick<WorkspaceContext, 'activeTeamId' | 'activeProjectId'> & Partial<WorkspaceContext>,
): void {
  const known = readWorkspaceContext(context.accountId)
  const activeEnvId = context.activeEnvId === undefined ? known.activeEnvId : textOrNull(context.activeEnvId)
  const accountId = textOrNull(context.accountId) ?? known.accountId ?? readLastSyncAccountId()
  const { activeTeamId, activeProjectId } = context
  write(CONTEXT_KEY, JSON.stringify({ activeTeamId, activeProjectId, activeEnvId, ...(accountId && { accountId }) }))
}

/** The environment of each session, the one chosen last at the end. */
export function readSessionEnvironments(accountId?: string | null): ReadonlyMap<string, string> {
  const told = ofAccount(parseRecord(read(ENVIRONMENTS_KEY)), accountId)
  const entries = recordOf(told?.entries) ?? {}
  const order = Array.isArray(told?.order) ? told.order : Object.keys(entries)
  return new Map(
    order.flatMap((sessionId: unknown) => {
      const environmentId = typeof sessionId === 'string' ? trimmedTextOf(entries[sessionId]) : undefined
      return environmentId ? [[String(sessionId), environmentId] as const] : []
    }),
  )
}

/** Null forgets the session's. */
export function rememberSessionEnvironment(given: string, environmentId: string | null, account?: string | null): void {
  const sessionId = given.trim()
  if (!sessionId || sessionId === 'demo') return
  const accountId = textOrNull(account) ?? readLastSyncAccountId()
  const others = [...readSessionEnvironments(accountId)].filter(([id]) => id !== sessionId)
  const chosen = textOrNull(environmentId)
  const kept = chosen ? [...others, [sessionId, chosen] as const].slice(-MOST_SESSIONS) : others
  const [entries, order] = [Object.fromEntries(kept), kept.map(([id]) => id)]
  write(ENVIRONMENTS_KEY, JSON.stringify({ ...(accountId && { accountId }), entries, order }))
}

/** Somebody signs out. */
export function clearLocalWorkspaceState(): void {
  for (const key of [CONTEXT_KEY, ENVIRONMENTS_KEY, ACCOUNT_KEY]) write(key, null)
}

/** Nothing when it is another account's. */
function ofAccount(told: ReturnType<typeof parseRecord>, accountId: string | null | undefined) {
  const [owner, asked] = [textOrNull(told?.accountId), textOrNull(accountId)]
  return owner && asked && owner !== asked ? undefined : told
}
