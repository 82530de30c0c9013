/*
 * Gives the key code typed access to the registry functions of the realtime backend.
 * `e2eeRegistryOf` lets `resolveE2eeTransport` choose where keys are registered and offers it a
 * transport built on the same `access`. Registry calls go through `callBackend`, have their
 * answers decoded by a schema, and reject with a readable reason. A sealed write resolves to a
 * `kind` even when it fails, so its caller branches on that instead of catching.
 */
import { Effect, Option, Schema } from 'effect'
import { listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { CLOUD_AWAY, resolveE2eeTransport } from '../../e2ee/devices/choose-transport.ts'
import {
  E2eeDeviceRecord,
  type E2eeRegistry,
  type E2eeRpcTransport,
  KeyBundleRecord,
  KeyEpochRecord,
} from '../../e2ee/devices/registry.ts'
import type { ConvexAccess } from '../convex-browser-client.ts'
import { failureText } from '../failure-text.ts'
import { cloudRequest } from '../http-json.ts'
import { type BackendCall, ConvexSyncError, callBackend } from './call-backend.ts'

const RevocationResult = Schema.Struct({
  device: E2eeDeviceRecord,
  epoch: KeyEpochRecord,
  uploadedBundles: Schema.Number,
  revokedSessionCount: Schema.Number,
})

/**
 * These throw when an answer doesn't fit, which rejects the call with a schema error, not a
 * `ConvexSyncError`.
 */
const readDevice = Schema.decodeUnknownSync(E2eeDeviceRecord)
const readBundle = Schema.decodeUnknownSync(KeyBundleRecord)
const readEpochs = Schema.decodeUnknownSync(Schema.Array(KeyEpochRecord))
const readRevocation = Schema.decodeUnknownSync(RevocationResult)
/** The account also has devices that were never given keys. */
const readKeyedDevice = (told: unknown) => Option.getOrNull(Schema.decodeUnknownOption(E2eeDeviceRecord)(told))

/** Where the keys of whoever is signed in are registered. */
export const e2eeRegistryOf = (access: ConvexAccess): E2eeRegistry => ({
  choose: (accountId, signedIn) =>
    resolveE2eeTransport(accountId, signedIn, async () => {
      // The account id is read once here, while the transport asks `access` for a token at each
      // call.
      const token = await access.fetchSyncToken()
      return token && { accountId: token.accountId, rpc: createE2eeRpcTransport(access) }
    }),
  post: (path, body, failure) =>
    cloudRequest('POST', path, body).pipe(
      Effect.mapError((error) => new Error(failureText(error, 'status', failure))),
      Effect.runPromise,
    ),
})

/** The registry of devices and keys in the realtime backend. */
export function createE2eeRpcTransport(access: ConvexAccess): E2eeRpcTransport {
  // Keeps the default retries, for mutations too: one whose answer got lost can reach the backend
  // again.
  const call = (kind: BackendCall['kind'], name: string, args: object) =>
    callBackend(access, { kind, path: `e2eeDevices:${name}`, args: { ...args } }).catch(tellReason)
  return {
    registerE2eeDevice: async (device) => readDevice(await call('mutation', 'registerE2eeDevice', device)),
    approveE2eeDevice: async (approval) => readDevice(await call('mutation', 'approveE2eeDevice', approval)),
    revokeE2eeDevice: async (revocation) => readRevocation(await call('mutation', 'revokeE2eeDevice', revocation)),
    // A row that doesn't decode is left out, where a single record would reject.
    listE2eeDevices: async (options = {}) => listOf(await call('query', 'listE2eeDevices', options), readKeyedDevice),
    getEpochChain: async (options = {}) => readEpochs(await call('query', 'getEpochChain', options)),
    async getDeviceKeyBundle(target) {
      const told = await call('query', 'getDeviceKeyBundle', target)
      // Null means that there is no bundle; the decoder would throw on it.
      return told === null ? null : readBundle(told)
    },
    uploadDeviceKeyBundle: async (bundle) => readBundle(await call('mutation', 'uploadDeviceKeyBundle', bundle)),

    /** Sent once: the outbox tries again. */
    async applyEncryptedSync(write) {
      const path = 'sync:applySync'
      try {
        // `retries: 0` stops repeats after a busy or unanswered call, but a refused token is still
        // renewed and the write sent once more.
        const answer = await callBackend(access, { kind: 'mutation', path, args: { ...write } }, { retries: 0 })
        return { kind: 'ok', replayed: recordOf(answer)?.replayed === true }
      } catch (error) {
        return refusalOf(error)
      }
    },
  }
}

/** A refusal says why in its record; the text around it is for the backend's log. */
function tellReason(error: unknown): never {
  // Stays a `ConvexSyncError`, so callers can still read `status` and `errorData`. A tag
  // `E2eeDeviceError` with the reason `Epoch 1 exists` reads `E2eeDeviceError: Epoch 1 exists`.
  if (!(error instanceof ConvexSyncError)) throw error
  const { path, status, errorData, isUnanswered } = error
  const reason = `${textOf(errorData?._tag) ?? 'ConvexError'}: ${textOf(errorData?.reason) ?? error.message}`
  const message = isUnanswered ? CLOUD_AWAY : reason
  throw new ConvexSyncError({ path, status, errorData, isUnanswered, message })
}

function refusalOf(error: unknown): Awaited<ReturnType<E2eeRpcTransport['applyEncryptedSync']>> {
  const told = error instanceof ConvexSyncError ? error.errorData : undefined
  if (told?.code === 'EPOCH_STALE' || told?._tag === 'EpochStaleError') {
    // A refusal with just `minWriteEpoch: 3` gives 3 for both epochs; with neither number, both
    // are 1.
    const minWriteEpoch = numberOf(told.minWriteEpoch) ?? 1
    return { kind: 'epoch_stale', minWriteEpoch, currentEpoch: numberOf(told.currentEpoch) ?? minWriteEpoch }
  }
  if (told?.code === 'DEVICE_REVOKED' || told?._tag === 'DeviceRevokedError') {
    return { kind: 'device_revoked', reason: textOf(told.reason) ?? 'DEVICE_REVOKED' }
  }
  // Whatever names neither cause ends here, including calls without an answer, since those carry
  // no `errorData`.
  return { kind: 'retryable_error', message: messageOf(error) }
}
