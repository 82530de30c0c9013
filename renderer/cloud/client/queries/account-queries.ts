/*
 * Reads what the page shows of the account, its teams, environments, usage and balance, and of the
 * cloud's health. Each query pairs a read for a page with the cloud with a value for a page
 * without it; those made by `liveQuery` can also name a backend function to follow. Converters
 * such as `toAuthStatus` and `toEnvironmentList` fill gaps, so that components meet one shape
 * whichever source answered. HTTP failures become a `WorkspaceQueryError`, except that diagnostics
 * have their own class and `orNothing` turns some failures into an empty value.
 */
import { Data, Effect, Schema } from 'effect'
import { query } from '#platform/page/index.ts'
import { listOf, recordOf } from '#shared/json/fields.ts'
import { accounts } from '../../contract/accounts.ts'
import { environments } from '../../contract/environments.ts'
import { TeamDetailsRecord } from '../../contract/team-records.ts'
import { teams } from '../../contract/teams.ts'
import type { HttpJsonError } from '../../http-json.ts'
import { AuthStatusAnswer, HealthAnswer } from '../../records/account-answers.ts'
import { DiagnosticsReport, emptyDiagnosticsReport } from '../../records/diagnostics.ts'
import {
  defaultEnvironments,
  EMPTY_ENVIRONMENT_ID,
  mergeEnvironmentList,
  normalizeEnvironment,
  type SandboxEnvironment,
} from '../../records/environments.ts'
import { normalizeSessionBusRecord } from '../../records/session-bus.ts'
import { type TeamListRecord, TeamsAnswer } from '../../records/team-answers.ts'
import { askFor, segment, withSearch } from '../ask-for.ts'
import { cloudQuery, failedAs, type QueryFailure, WorkspaceQueryError } from './cloud-query.ts'
import { liveQuery } from './live-query.ts'
import { noUsage, UsageSummary } from './usage-summary.ts'

/** What the page shows of an account and of the cloud itself. */

interface Refresh {
  readonly refresh: number
}
interface OfTeam extends Refresh {
  readonly teamId?: string | null
}

/**
 * Read `checked` beside `authenticated`: a page without the cloud has `authenticated` true
 * although nobody was asked.
 */
export interface AuthStatus {
  /** The cloud was asked. */
  readonly checked: boolean
  readonly authenticated: boolean
  readonly signedIn: boolean
  readonly isAdmin: boolean
  readonly authRequired: boolean
  readonly workosEnabled: boolean
  /**
   * Null when the cloud named no account or a blank one, and left out altogether on a page without
   * the cloud.
   */
  readonly accountId?: string | null
  readonly label: string
  readonly email: string | null
  readonly githubConnected: boolean
  readonly githubNeedsReauth: boolean
  readonly githubLogin: string | null
  readonly githubScopes: readonly string[]
}

/**
 * A flag the cloud leaves out counts as false, and so does any `mode` other than 'required'. The
 * account id uses `||` so that a blank one becomes null too, whereas a missing label becomes ''.
 */
function toAuthStatus({ github, principal, ...told }: AuthStatusAnswer): AuthStatus {
  return {
    checked: true,
    authenticated: told.authenticated ?? false,
    signedIn: told.signedIn ?? false,
    isAdmin: told.isAdmin ?? false,
    authRequired: told.mode === 'required',
    workosEnabled: told.workosEnabled ?? false,
    accountId: principal?.accountId?.trim() || null,
    label: principal?.label ?? '',
    email: principal?.email ?? null,
    githubConnected: github?.connected ?? false,
    githubNeedsReauth: github?.needsReauth ?? false,
    githubLogin: github?.login ?? null,
    githubScopes: github?.scopes ?? [],
  }
}

/**
 * The defaults don't all point the same way: an empty answer gives `ok` false but `controlPlaneOk`
 * true. A page without the cloud shows exactly this result for `{}`.
 */
const toHealth = ({ worker, ...told }: HealthAnswer) => ({
  ok: told.ok ?? false,
  controlPlaneOk: told.controlPlaneOk ?? true,
  storageMode: told.storageMode ?? 'memory',
  backendMode: told.backendMode ?? 'unattached',
  workerLabel: worker?.label ?? 'Control plane ready',
  activeSessions: told.activeSessions ?? 0,
  cachedRepos: told.cachedRepos ?? [],
})
export type ControlPlaneHealth = ReturnType<typeof toHealth>

const asWorkspaceError = failedAs(WorkspaceQueryError)

export interface EnvironmentList {
  readonly environments: readonly SandboxEnvironment[]
  /** Repositories that the cloud has at hand. */
  readonly cachedRepos: readonly string[]
}

/**
 * Takes unknown input because it reads three things: the HTTP answer, the reshaped backend rows
 * and the copy kept in the browser. A change to the accepted shape must suit all three.
 */
function toEnvironmentList(told: unknown): EnvironmentList {
  const answer = recordOf(told)
  return {
    environments: mergeEnvironmentList(listOf(answer?.environments, normalizeEnvironment)),
    cachedRepos: listOf(answer?.cachedRepos, (repo) => (typeof repo === 'string' ? repo : null)),
  }
}

const noTeams: TeamListRecord = { teams: [], pendingInvitations: [] }

export interface AccountBalance {
  /**
   * Null means that no balance has been told, which is not the same as a balance of zero.
   */
  readonly balance: {
    readonly accountId: string
    /** In thousandths of a satoshi. */
    readonly paidMsat: number
    readonly promoMicros: number
    readonly promoNearestExpiryMs: number | null
    readonly updatedAtMs: number
  } | null
}
const noBalance: AccountBalance = { balance: null }

export class DiagnosticsQueryError extends Data.TaggedError('DiagnosticsQueryError')<QueryFailure> {}

export const accountQueries = {
  AuthStatusQuery: query<Refresh, AuthStatus, WorkspaceQueryError>('vantrel/AuthStatusQuery').hosts({
    layerBrowser: () =>
      askFor(AuthStatusAnswer, 'GET', '/api/auth/me').pipe(Effect.map(toAuthStatus), Effect.mapError(asWorkspaceError)),
    layerNoop: () =>
      Effect.sync((): AuthStatus => {
        // The account id is removed instead of left null, so its absence differs from an answer
        // that named no account.
        const { accountId: _, ...status } = toAuthStatus({ authenticated: true })
        return { ...status, checked: false }
      }),
  }),
  HealthQuery: query<Refresh, ControlPlaneHealth, WorkspaceQueryError>('vantrel/HealthQuery', {
    staleMs: 10_000,
  }).hosts({
    layerBrowser: () =>
      askFor(HealthAnswer, 'GET', '/api/health').pipe(Effect.map(toHealth), Effect.mapError(asWorkspaceError)),
    layerNoop: () => Effect.sync(() => toHealth({})),
  }),
  DiagnosticsQuery: cloudQuery('vantrel/DiagnosticsQuery', {
    path: (_: Refresh) => '/api/diagnostics',
    answer: DiagnosticsReport,
    failure: DiagnosticsQueryError,
    noop: () => emptyDiagnosticsReport,
  }),
  UsageSummaryQuery: query<OfTeam, UsageSummary, WorkspaceQueryError>('vantrel/UsageSummaryQuery').hosts({
    // A 404 shows `noUsage`, while a 401 or 503 reaches the page as a failure. A request that got
    // no answer has no positive status, so it shows `noUsage` as well.
    layerBrowser: ({ teamId }) =>
      orNothing(askFor(UsageSummary, 'GET', withSearch('/api/v1/usage/summary', { teamId })), () => noUsage),
    layerNoop: () => Effect.succeed(noUsage),
  }),
  /** The sessions of agents that run for the person anywhere. */
  IntrospectQuery: query<Refresh, ReturnType<typeof normalizeSessionBusRecord>, WorkspaceQueryError>(
    'vantrel/IntrospectQuery',
  ).hosts({
    // The answer is normalized inside `orNothing`, so the value shown on a tolerated failure has
    // the same shape as a real one.
    layerBrowser: () =>
      orNothing(Effect.map(askFor(Schema.Unknown, 'GET', '/api/v1/control/sessions'), normalizeSessionBusRecord), () =>
        normalizeSessionBusRecord(null),
      ),
    layerNoop: () => Effect.sync(() => normalizeSessionBusRecord(null)),
  }),

  EnvironmentsQuery: liveQuery('vantrel/EnvironmentsQuery', {
    ask: (_: Refresh) =>
      askFor(Schema.Unknown, 'GET', '/api/environments').pipe(
        Effect.map(toEnvironmentList),
        Effect.mapError(asWorkspaceError),
      ),
    // The unfiltered list has a single copy, kept under one fixed id and read back through the
    // same converter as the HTTP answer.
    live: () => ({
      query: environments.functions.list,
      args: {},
      // Renames the row's fields to those of the HTTP answer before converting: `envId` becomes
      // `id` and `updatedMs` becomes `updatedAtMs`. The rows don't say which environment is built
      // in, so that is told by comparing the id. No cached repositories are passed along this way.
      show: (rows) =>
        toEnvironmentList({
          environments: rows.map(({ envId, updatedMs, ...row }) => ({
            ...row,
            id: envId,
            builtIn: envId === EMPTY_ENVIRONMENT_ID,
            updatedAtMs: updatedMs,
          })),
        }),
      copy: { kind: 'environments', id: 'page', read: toEnvironmentList },
    }),
    noop: () => ({ environments: defaultEnvironments, cachedRepos: [] }),
  }),

  TeamsQuery: liveQuery('vantrel/TeamsQuery', {
    // The empty lists go underneath the answer, so an answer that leaves out invitations still has
    // a list of them.
    ask: (_: Refresh) =>
      askFor(TeamsAnswer, 'GET', '/api/teams').pipe(
        Effect.map((answer): TeamListRecord => ({ ...noTeams, ...answer })),
        Effect.mapError(asWorkspaceError),
      ),
    live: () => ({ query: teams.functions.list, args: {}, show: (told) => told }),
    // `confirmed: false` marks the empty list as something the cloud has not told.
    noop: () => ({ ...noTeams, confirmed: false }),
  }),
  /** Null when there is no such team. */
  TeamDetailsQuery: liveQuery('vantrel/TeamDetailsQuery', {
    // A blank or null id gives null without a request. Of the failures, only a 404 means that the
    // team doesn't exist; the others are passed on, so that an outage is not taken for a missing
    // team.
    ask: ({ teamId }: OfTeam): Effect.Effect<TeamDetailsRecord | null, WorkspaceQueryError> =>
      teamId?.trim()
        ? askFor(TeamDetailsRecord, 'GET', `/api/teams/${segment(teamId)}`).pipe(
            Effect.catch((error) =>
              error.status === 404 ? Effect.succeed(null) : Effect.fail(asWorkspaceError(error)),
            ),
          )
        : Effect.succeed(null),
    // A blank id names nothing to follow, in step with `ask`, which gives null for the same ids.
    // The id is trimmed here because it goes out as an argument and not as part of a path.
    live: ({ teamId }) =>
      teamId?.trim()
        ? { query: teams.functions.get, args: { teamId: teamId.trim() }, show: (details) => details }
        : null,
    noop: () => null,
  }),

  /** Only the backend tells it. */
  AccountBalancesQuery: liveQuery('vantrel/AccountBalancesQuery', {
    // Sends no request and can't fail, so without the connection the balance stays null.
    ask: (_: OfTeam): Effect.Effect<AccountBalance> => Effect.succeed(noBalance),
    // A blank team id is left out of the arguments instead of being sent as an empty one.
    live: ({ teamId }) => ({
      query: accounts.functions.getBalance,
      args: teamId?.trim() ? { teamId: teamId.trim() } : {},
      // Copies the fields one by one, so that anything else in the backend's answer stays out of
      // the page's value, and renames `updatedMs` on the way.
      show(told: typeof accounts.functions.getBalance.result.Type) {
        if (!told) return noBalance
        const { accountId, paidMsat, promoMicros, promoNearestExpiryMs, updatedMs } = told
        return { balance: { accountId, paidMsat, promoMicros, promoNearestExpiryMs, updatedAtMs: updatedMs } }
      },
    }),
    noop: () => noBalance,
  }),
}

/** People can do without it, so only a lost session and a broken cloud are failures. */
const orNothing = <Value>(read: Effect.Effect<Value, HttpJsonError>, nothing: () => Value) =>
  Effect.catch(read, (error) =>
    error.status === 401 || error.status >= 500 ? Effect.fail(asWorkspaceError(error)) : Effect.sync(nothing),
  )
