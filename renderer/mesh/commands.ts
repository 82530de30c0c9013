/*
 * Declares the commands by which the mesh pages ask the cloud and, for seeding, the desktop host.
 * `read` and `write` join a name, a schema, a failure text and a request; `askFor` sends it and
 * `answerOf` folds both outcomes into an `Answer`, so callers look at `error` instead of catching
 * a failure. The two credits commands are built by hand, since one joins two requests and the
 * other checks a link and opens it. `reasonOf` words the failures and is used for completions,
 * too.
 */
import { Effect, type Schema } from 'effect'
import { type Command, command, type Mode } from '#platform/page/index.ts'
import { trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { askFor, segment } from '../cloud/client/ask-for.ts'
import { openSignInPage, safeSignInAddress } from '../cloud/client/open-outside.ts'
import { list, maybe, nullable, number, record, text } from '../cloud/contract/fields.ts'
import type { MeshPrivacyTier } from '../cloud/contract/mesh-records.ts'
import { type FailureStyle, failureText } from '../cloud/failure-text.ts'
import type { HttpJsonError, HttpMethod } from '../cloud/http-json.ts'
import { askHost } from '../host-bridge/ask-host.ts'
import {
  CreditLedgerEntry,
  EarnPreferencesResult,
  MeshApiKey,
  MeshEarnStatus,
  MeshForgeJob,
  MeshOverview,
  MeshTopology,
  NewMeshApiKey,
} from './records.ts'

/** What the cloud has told, or why it hasn't. */
export type Answer<Value> =
  { readonly value: Value; readonly error?: undefined } | { readonly value?: undefined; readonly error: string }

/**
 * Spread into `askFor` behind the shape, so the order of the parts has to match its parameters.
 */
type Request = readonly [method: HttpMethod, path: string, body?: object]

/** Of what is read only the newest answer counts; what is changed reaches the cloud in its order. */
const cloud =
  (mode: Mode) =>
  <Shape extends Schema.ConstraintDecoder<unknown>, Args = {}>(
    name: string,
    shape: Shape,
    failure: string,
    request: (args: Args) => Request,
  ): Command<Args, Answer<Shape['Type']>> =>
    command<Args, Answer<Shape['Type']>>(name, (args) => answerOf(askFor(shape, ...request(args)), failure), { mode })
/**
 * Only the mode is fixed here. The returned function stays generic, so each command still takes
 * its value type from its own schema.
 */
const read = cloud('switch')
const write = cloud('queue')

/**
 * Handles both outcomes, which leaves the effect with no error type. `FetchCredits` relies on this
 * to wait for two answers side by side.
 */
const answerOf = <Value>(asked: Effect.Effect<Value, HttpJsonError>, failure: string): Effect.Effect<Answer<Value>> =>
  Effect.match(asked, {
    onSuccess: (value): Answer<Value> => ({ value }),
    onFailure: (error): Answer<Value> => ({ error: reasonOf(error, failure) }),
  })

/** What a failure says; `failure` for one that says nothing. */
export function reasonOf(error: HttpJsonError, failure: string, style: FailureStyle = 'status'): string {
  // An error with status 200 means that the server did answer, but in a form that doesn't fit.
  // Other statuses go to `failureText`, among them the 0 that `completion.ts` gives to errors
  // without a status of their own.
  if (error.status !== 200) return failureText(error, style, failure)
  // An answer that the page can't read. How it differs is for developers.
  logNonFatalError('mesh', error, failure)
  return failure
}

export const FetchOverview = read('mesh/FetchOverview', MeshOverview, 'Could not load Zadiz Urur overview', () => [
  'GET',
  '/api/mesh/overview',
])

export const FetchTopology = read('mesh/FetchTopology', MeshTopology, 'Could not load network topology', () => [
  'GET',
  '/api/mesh/topology',
])

// Earning

export interface PreferenceChange {
  /**
   * Left out, it is absent from the request's body as well, so `{}` is a valid change.
   */
  readonly enabled?: boolean
  /** By the id of a kind of work. */
  readonly classes?: Readonly<Record<string, boolean>>
}

export const FetchEarnStatus = read('mesh/FetchEarnStatus', MeshEarnStatus, 'Could not load Earn status', () => [
  'GET',
  '/api/mesh/earn/status',
])

/** Tells the account's computers, too. Without a change it does only that. */
export const UpdateEarnPrefs = write(
  'mesh/UpdateEarnPrefs',
  EarnPreferencesResult,
  'Could not save Earn preferences',
  (change: PreferenceChange) => ['POST', '/api/mesh/earn/preferences', change],
)

/** How much it was, the cloud tells in one of three ways. */
const SwarmXpClaimResult = record(
  maybe({ ...number('claimedMicros claimedCents grantedMicros'), ...nullable(text('error')) }),
)
/**
 * Has the name of the schema above, which works because types and values have separate namespaces.
 * Only the type is exported.
 */
export type SwarmXpClaimResult = typeof SwarmXpClaimResult.Type
export const ClaimSwarmXp = write('mesh/ClaimSwarmXp', SwarmXpClaimResult, 'Could not claim rewards', () => [
  'POST',
  '/api/xp/swarm/claim',
  {},
])

// The account's computers

const DesktopPairCode = record({ ...text('code'), ...maybe(text('formattedCode')) })
/**
 * `code` is required, but `formattedCode` may be missing, so a view of it needs something to fall
 * back on.
 */
export type DesktopPairCode = typeof DesktopPairCode.Type
export const InitDesktopPair = write('mesh/InitDesktopPair', DesktopPairCode, 'Could not create pairing code', () => [
  'POST',
  '/api/desktop/pair/init',
  {},
])

export interface SeedingChange {
  /**
   * Reaches the host under the name `torrentId`.
   */
  readonly modelId: string
  readonly action: 'pause' | 'resume'
}

/** Gives the reason when this computer goes on as before. */
export const ToggleDesktopSwarmSeed = command<SeedingChange, string | null>(
  'mesh/ToggleDesktopSwarmSeed',
  ({ modelId, action }) =>
    Effect.map(askHost('localModelSwarmAction', { action, torrentId: modelId }), ({ ok, error }) =>
      ok ? null : (trimmedTextOf(error) ?? 'Seeder update failed'),
    ),
  { mode: 'queue' },
)

// Training

const jobsPath = '/api/mesh/forge/jobs'
const JobList = record({ jobs: list(MeshForgeJob) })
export type JobList = typeof JobList.Type

export const FetchForgeJobs = read('mesh/FetchForgeJobs', JobList, 'Could not load Forge jobs', () => ['GET', jobsPath])

/**
 * The annotation on the parameter is what gives the command its arguments; a request function
 * without a parameter leaves them at `{}`.
 */
export const FetchForgeJobDetail = read(
  'mesh/FetchForgeJobDetail',
  MeshForgeJob,
  'Could not inspect Forge job',
  ({ id }: { id: string }) => ['GET', `${jobsPath}/${segment(id)}`],
)

const EPOCHS = 3

/**
 * `epochs` stands after the spread, so it is 3 even if the given object carries a value of its
 * own.
 */
export const CreateForgeJob = write(
  'mesh/CreateForgeJob',
  MeshForgeJob,
  'Could not queue Forge job',
  (job: Pick<MeshForgeJob, 'name' | 'baseModel' | 'mode'>) => ['POST', jobsPath, { ...job, epochs: EPOCHS }],
)

// Keys

const keysPath = '/api/mesh/api-keys'
const KeyList = record({ keys: list(MeshApiKey) })
export type KeyList = typeof KeyList.Type
/**
 * Creating a key has an answer of its own form; listing, changing and revoking use `MeshApiKey`.
 */
export type NewKey = typeof NewMeshApiKey.Type

export const FetchApiKeys = read('mesh/FetchApiKeys', KeyList, 'Could not load API keys', () => ['GET', keysPath])

/**
 * The argument is the body as it stands, so renaming one of its fields changes what the cloud
 * receives.
 */
export const CreateApiKey = write(
  'mesh/CreateApiKey',
  NewMeshApiKey,
  'Could not create API key',
  (key: { label: string; minTier: MeshPrivacyTier; rotateKeyId?: string }) => ['POST', keysPath, key],
)

/**
 * The id goes into the path, and the body carries nothing but the new tier.
 */
export const UpdateApiKey = write(
  'mesh/UpdateApiKey',
  MeshApiKey,
  'Could not update key tier',
  ({ keyId, minTier }: { keyId: string; minTier: MeshPrivacyTier }) => [
    'PATCH',
    `${keysPath}/${segment(keyId)}`,
    { minTier },
  ],
)

export const RevokeApiKey = write(
  'mesh/RevokeApiKey',
  MeshApiKey,
  'Could not revoke API key',
  ({ keyId }: { keyId: string }) => ['DELETE', `${keysPath}/${segment(keyId)}`],
)

// Credits

export interface Credits {
  /** In millionths of a US dollar. */
  readonly balanceUsdMicros: number
  /** The newest first. */
  readonly entries: readonly CreditLedgerEntry[]
}

/**
 * Together the two answers have exactly the fields of `Credits`, which is why `FetchCredits` can
 * simply spread one after the other.
 */
const Balance = record(number('balanceUsdMicros'))
const Ledger = record({ entries: list(CreditLedgerEntry) })

export const FetchCredits = command<{}, Answer<Credits>>(
  'mesh/FetchCredits',
  () =>
    Effect.gen(function* () {
      // Both requests run at the same time. Neither can fail as an effect, so an error in one
      // doesn't cut the other short.
      const [balance, ledger] = yield* Effect.all(
        [
          answerOf(askFor(Balance, 'GET', '/api/credits/status'), 'Could not load credits balance'),
          answerOf(askFor(Ledger, 'GET', '/api/v1/credits/ledger?limit=24'), 'Could not load credit ledger'),
        ],
        { concurrency: 'unbounded' },
      )
      // Credits need both parts, and the balance's error wins when both are missing. The test is
      // on the object around the number, so a balance of 0 still counts as an answer.
      if (!balance.value) return balance
      return ledger.value ? { value: { ...balance.value, ...ledger.value } } : ledger
    }),
  { mode: 'switch' },
)

const Checkout = record(maybe(text('url')))

/** Leads to the page where the person pays. Gives the reason when there is none. */
export const CreateCreditsCheckout = command<{ cents: number }, string | null>(
  'mesh/CreateCreditsCheckout',
  ({ cents }) => {
    // Cents become whole dollars: 2500 gives 25, but 1050 would give 11. Amounts should therefore
    // be multiples of 100.
    const order = {
      amountUsd: Math.round(cents / 100),
      successUrl: '/mesh/credits?topup=success',
      cancelUrl: '/mesh/credits?topup=cancelled',
    }
    const asked = askFor(Checkout, 'POST', '/api/credits/checkout', order)
    return Effect.map(answerOf(asked, 'Credit checkout unavailable'), ({ value, error }) => {
      if (!value) return error
      const { url = '' } = value
      // The link comes out of the cloud's answer and may be missing, so this check has to stay
      // ahead of the opening.
      if (!safeSignInAddress(url)) return 'Checkout link unavailable'
      openSignInPage(url)
      // Null stands for success here, as in `ToggleDesktopSwarmSeed`; a text is the reason for
      // failure.
      return null
    })
  },
  { mode: 'queue' },
)
