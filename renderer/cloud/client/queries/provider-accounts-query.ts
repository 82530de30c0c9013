/*
 * Gathers the accounts by which agents reach models from up to two sources: the cloud, asked once
 * or followed live, and on a desktop also the programs signed in there. Records from either source
 * go through `normalizeProviderAccount`, which drops unusable ones, and then `toList`, which makes
 * sure a managed account is present. `withHost` adds the desktop's accounts last, so the cloud's
 * records keep precedence.
 */
import { Data, Effect, Option, Schema, Stream } from 'effect'
import { query } from '#platform/page/index.ts'
import { booleanOf, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { callDesktopBridge } from '../../../host-bridge/desktop-calls.ts'
import { providerAccounts } from '../../contract/provider-accounts.ts'
import { ProviderAccountsAnswer } from '../../records/command-answers.ts'
import {
  ExecutionScope,
  MANAGED_PROVIDER_ACCOUNT_ID,
  makeManagedProviderAccount,
  type ProviderAccount,
  type ProviderAccountList,
  ProviderAccountStatus,
  ProviderAuthKind,
  ProviderBackend,
  ProviderKind,
  ProviderModelInfo,
} from '../../records/provider-accounts.ts'
import { askFor, withSearch } from '../ask-for.ts'
import { ProviderAccountsTag } from '../connection-tags.ts'
import { failedAs, type QueryFailure } from './cloud-query.ts'
import { liveRead } from './live-read.ts'

export class ProviderAccountQueryError extends Data.TaggedError('ProviderAccountQueryError')<QueryFailure> {}

interface Args {
  readonly refresh: number
  readonly teamId?: string | null
}

const ask = ({ teamId }: Args) =>
  askFor(ProviderAccountsAnswer, 'GET', withSearch('/api/provider-accounts', { teamId })).pipe(
    Effect.map(({ accounts, checkedAtMs }) => toList(listOf(accounts, normalizeProviderAccount), 'local', checkedAtMs)),
    Effect.mapError(failedAs(ProviderAccountQueryError, 'Failed to load connected accounts')),
  )

/**
 * The schema accepts anything because the normalizer judges each record by itself; one odd record
 * then doesn't cost the whole list. `whenAlone` takes over when there is no connection, when it
 * gives up, or when it stays silent too long at the start. A blank `teamId` is left out of the
 * arguments.
 */
const follow = (args: Args, whenAlone: ReturnType<typeof ask>) =>
  liveRead({
    query: { ...providerAccounts.functions.list, result: Schema.Unknown },
    args: args.teamId?.trim() ? { teamId: args.teamId.trim() } : {},
    show: (told, accountId) => toList(listOf(told, normalizeProviderAccount), accountId),
    ask: whenAlone,
  })

/** On a desktop, those that its programs are signed in with. */
const hostAccounts = Effect.match(callDesktopBridge('providers.listAccounts'), {
  onSuccess: (answer) =>
    listOf(recordOf(answer)?.accounts, normalizeProviderAccount).map((account) => ({ ...account, hostOnline: true })),
  // With no failure left, a bridge that doesn't answer just adds no accounts.
  onFailure: () => [],
})

/** Where both know an account, the cloud's record counts. */
function withHost(list: ProviderAccountList, found: readonly ProviderAccount[]): ProviderAccountList {
  // With a and b from the cloud and b and c from the desktop, the result is a, b, c, where b is
  // the cloud's record.
  const known = new Set(list.accounts.map(({ providerAccountId }) => providerAccountId))
  return {
    ...list,
    accounts: [...list.accounts, ...found.filter(({ providerAccountId }) => !known.has(providerAccountId))],
  }
}

/** The desktop has accounts of its own, so a cloud that can't be reached is no failure there. */
const askBoth = (args: Args) =>
  Effect.map(Effect.all([Effect.option(ask(args)), hostAccounts], { concurrency: 2 }), ([list, found]) =>
    Option.isSome(list) ? withHost(list.value, found) : toList(found, 'desktop'),
  )

/** The accounts by which agents use models. There is always one, which needs no setup. */
export const ProviderAccountsQuery = query<Args, ProviderAccountList, ProviderAccountQueryError>(
  'vantrel/ProviderAccountsQuery',
  { tags: [ProviderAccountsTag] },
).hosts({
  layerBrowser: ask,
  layerConvex: (args) => follow(args, ask(args)),
  layerDesktop: askBoth,
  // The desktop is asked once before following starts, and that answer is merged into each later
  // list. When the fallback `askBoth` has already merged the desktop's accounts, the ids known by
  // then keep them from appearing twice.
  layerDesktopConvex: (args) =>
    Stream.unwrap(
      Effect.map(hostAccounts, (found) => Stream.map(follow(args, askBoth(args)), (list) => withHost(list, found))),
    ),
  layerNoop: () => Effect.succeed({ accounts: [], checkedAtMs: 0 }),
})

function toList(accounts: readonly ProviderAccount[], accountId: string, checkedAtMs = Date.now()) {
  // Either mark is enough to count as managed. An empty list becomes one with just the managed
  // account, while a list that has one keeps its order and gets no second.
  const isManaged = ({ authKind, providerAccountId }: ProviderAccount) =>
    authKind === 'managed_credits' || providerAccountId === MANAGED_PROVIDER_ACCOUNT_ID
  const hasManaged = accounts.some(isManaged)
  return { accounts: hasManaged ? accounts : [makeManagedProviderAccount(accountId), ...accounts], checkedAtMs }
}

/**
 * Turns a failed decoding into undefined, so the caller decides whether the field is required or
 * can be left out.
 */
const one = <Type>(schema: Schema.ConstraintDecoder<Type>) => {
  const read = Schema.decodeUnknownOption(schema)
  return (value: unknown) => Option.getOrUndefined(read(value))
}
const readProvider = one(ProviderKind)
const readAuthKind = one(ProviderAuthKind)
const readScope = one(ExecutionScope)
const readStatus = one(ProviderAccountStatus)
const readBackend = one(ProviderBackend)
const readModel = one(ProviderModelInfo)

/** Null when it lacks what makes an account. What else is odd is left out or has the usual value. */
export function normalizeProviderAccount(value: unknown): ProviderAccount | null {
  const told = recordOf(value)
  const providerAccountId = trimmedTextOf(told?.providerAccountId)
  const provider = readProvider(told?.provider)
  const authKind = readAuthKind(told?.authKind)
  const executionScope = readScope(told?.executionScope)
  const status = readStatus(told?.status)
  // These five fields are required. A blank id is trimmed to nothing and counts as missing, and a
  // provider or status outside its schema also rejects the record.
  if (!told || !providerAccountId || !provider || !authKind || !executionScope || !status) return null
  const backend = readBackend(told.backend)
  const hostOnline = booleanOf(told.hostOnline)
  const resetAtMs = numberOf(told.resetAtMs)
  // Missing or empty texts give no pair, so their keys are absent from the account. With only a
  // `teamId` of t1, the spread below adds just that one key.
  const texts = ['teamId', 'desktopHostId', 'desktopHostLabel', 'statusDetail'].flatMap((name) => {
    const text = textOf(told[name])
    return text ? [[name, text]] : []
  })
  // Optional fields are spread in so that an absent one leaves no key. `hostOnline` and
  // `resetAtMs` are compared with undefined because false and 0 are real values that a truth test
  // would lose.
  return {
    providerAccountId,
    accountId: textOf(told.accountId) ?? 'local',
    provider,
    label: textOf(told.label) ?? provider,
    authKind,
    ...(backend && { backend }),
    // What a program on a desktop is signed in with can't leave it.
    executionScope: authKind === 'local_cli_discovered' ? 'local_only' : executionScope,
    ...(hostOnline !== undefined && { hostOnline }),
    identitySummary: textOf(told.identitySummary) ?? '',
    availableModels: listOf(told.availableModels, readModel),
    status,
    ...(resetAtMs !== undefined && { resetAtMs }),
    ...Object.fromEntries(texts),
    updatedMs: numberOf(told.updatedMs) ?? Date.now(),
  }
}
