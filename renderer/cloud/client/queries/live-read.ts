import { Effect, Queue, Schema, Stream } from 'effect'
import type { JsonRecord } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { ConvexBrowserClient } from '../../convex-browser-client.ts'
import { type CacheKind, CloudCopies, type LocalCache } from '../../sync/local-cache.ts'
import { readLastSyncAccountId, writeLastSyncAccountId } from '../../sync/local-workspace.ts'
import { SealedTexts } from '../../sync/sealed-texts.ts'

/** A value of the cloud that is shown as it is now, and again after every change. */
export interface LiveRead<Told, Value, Failure> {
  /** The backend's function. */
  readonly query: { readonly address: string; readonly result: Schema.ConstraintDecoder<Told> }
  readonly args: JsonRecord
  /** Conversations or threads are told, whose titles the cloud may have sealed. */
  readonly hasTitles?: boolean
  /** Undefined for what only the answer of `ask` can show. */
  readonly show: (told: Told, accountId: string) => Value | undefined
  /** Reads it once without the connection. */
  readonly ask: Effect.Effect<Value, Failure>
  /** Goes on without the connection, where there is more than asking once. */
  readonly otherwise?: Stream.Stream<Value, Failure>
  /** What this browser remembers of it, until the cloud tells more. `read` gives undefined for what it can't show. */
  readonly copy?: {
    readonly kind: CacheKind
    readonly id: string
    readonly read: (stored: unknown) => Value | undefined
  }
}

/** Each value is whole, so those that nobody has taken yet can go. */
export const newest = { bufferSize: 1, strategy: 'sliding' } as const

/** After that, the cloud is asked without the connection: some networks let none through. */
const FIRST_VALUE_WITHIN_MS = 15_000

/**
 * First the copy, then what the connection tells. When there is no connection, or it gives the query up, the cloud is asked
 * once. A failure leaves the last value where it is shown.
 */
export const liveRead = <Told, Value, Failure>(
  read: LiveRead<Told, Value, Failure>,
): Stream.Stream<Value, Failure, ConvexBrowserClient | CloudCopies> =>
  Stream.unwrap(
    Effect.gen(function* () {
      const [access, copies] = yield* Effect.all([ConvexBrowserClient, CloudCopies])
      const known = readLastSyncAccountId() ?? ''
      const copied = yield* Effect.promise(() => readCopy(read, copies, known))
      const fromCloud = Stream.unwrap(
        Effect.map(
          Effect.promise(() => access.getClient()),
          (connection) => {
            const accountId = connection?.accountId ?? known
            // Whose copies are shown next time, perhaps without a network.
            if (connection) writeLastSyncAccountId(accountId)
            const otherwise = read.otherwise ?? Stream.fromEffect(read.ask)
            const values = connection ? Stream.concat(follow(read, connection), otherwise) : otherwise
            const lasting = read.otherwise ? Stream.catch(values, () => otherwise) : values
            return Stream.tap(lasting, (value) => Effect.sync(() => void writeCopy(read, copies, accountId, value)))
          },
        ),
      )
      return copied === undefined ? fromCloud : Stream.concat(Stream.succeed(copied), fromCloud)
    }),
  )

type Connection = NonNullable<Awaited<ReturnType<ConvexBrowserClient['Service']['getClient']>>>

/** Ends when the connection gives the query up. */
function follow<Told, Value, Failure>(
  read: LiveRead<Told, Value, Failure>,
  { accountId, client }: Connection,
): Stream.Stream<Value, Failure> {
  const titles = new SealedTexts()
  const decode = Schema.decodeUnknownEffect(read.query.result)
  const show = Effect.fnUntraced(function* (told: unknown) {
    const open = read.hasTitles ? yield* Effect.promise(() => titles.openTitles(told)) : told
    const value = yield* Effect.match(decode(open), {
      onSuccess: (decoded) => read.show(decoded, accountId),
      onFailure(error) {
        logNonFatalError('page/cloud', error, read.query.address)
        return undefined
      },
    })
    return value === undefined ? yield* read.ask : value
  })
  /** How to get each value that there is to show. While one is got, only the newest waits. */
  const values = Stream.callback<Effect.Effect<Value, Failure>>(
    (queue) =>
      Effect.acquireRelease(
        Effect.sync(() => {
          const waiting = setTimeout(() => Queue.offerUnsafe(queue, read.ask), FIRST_VALUE_WITHIN_MS)
          const hear = (told: unknown) => {
            clearTimeout(waiting)
            Queue.offerUnsafe(queue, show(told))
          }
          const giveUp = () => {
            clearTimeout(waiting)
            Queue.endUnsafe(queue)
          }
          const end = client.follow(read.query.address, read.args, hear, giveUp)
          return () => {
            clearTimeout(waiting)
            end()
          }
        }),
        (end) => Effect.sync(end),
      ),
    newest,
  )
  return Stream.mapEffect(values, (value) => value)
}

type Copied<Value> = Pick<LiveRead<never, Value, unknown>, 'copy'>

async function readCopy<Value>(
  { copy }: Copied<Value>,
  copies: LocalCache,
  accountId: string,
): Promise<Value | undefined> {
  if (!copy) return undefined
  try {
    const stored = await copies.get(accountId, copy.kind, copy.id)
    return stored === undefined ? undefined : copy.read(stored)
  } catch (error) {
    logNonFatalError('page/cloud', error, `read ${copy.kind}`)
    return undefined
  }
}

async function writeCopy<Value>({ copy }: Copied<Value>, copies: LocalCache, accountId: string, value: Value) {
  if (!copy) return
  try {
    await copies.set(accountId, copy.kind, value, copy.id)
  } catch (error) {
    logNonFatalError('page/cloud', error, `keep ${copy.kind}`)
  }
}
