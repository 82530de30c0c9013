/*
 * Packs the secrets of earlier epochs into a JSON payload sealed under the secret of a newer one,
 * and unpacks it into a map again. The account and the target epoch are bound as associated data,
 * and the account stands in the payload too. Both directions hold each key to the same rule for
 * its epoch number and length. The JSON bytes are wiped once they are sealed or parsed, while the
 * keys handed in stay as they are.
 */
import { Schema } from 'effect'
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { utf8Bytes } from '#shared/text/bytes.ts'
import { DEFAULT_SUITE } from '../envelope/common.ts'
import { openVx3e } from '../envelope/open.ts'
import { sealVx3e } from '../envelope/seal.ts'
import { zeroize } from '../primitives/secret-bytes.ts'
import { ASK_BYTES, assertAsk } from './epoch-keys.ts'

/** The keys of epochs, by their numbers. */
export type EpochKeys = ReadonlyMap<number, Uint8Array>

const Payload = Schema.Struct({
  v: Schema.Literal(1),
  accountId: Schema.String,
  maxPriorEpoch: Schema.Number,
  keys: Schema.Record(Schema.String, Schema.String),
})
const readPayload = Schema.decodeUnknownSync(Schema.fromJsonString(Payload))

/** Seals the keys of all earlier epochs under that of a new one: who gets only the newest can still read what was said. */
export function sealEpochHistoryBox({
  targetEpoch,
  askCurrent32,
  priorEpochKeys,
  suiteId = DEFAULT_SUITE,
  ...account
}: {
  readonly accountId: string
  readonly targetEpoch: number
  readonly askCurrent32: Uint8Array
  readonly priorEpochKeys: EpochKeys
  readonly suiteId?: number
}): string {
  assertAsk('ASK_current', askCurrent32)
  const accountId = account.accountId.trim()
  // Sorted by number because the last one gives `maxPriorEpoch`: 3, 1 and 2 become 1, 2, 3 and
  // give 3. An empty map gives 0.
  const keys = [...priorEpochKeys].sort(([a], [b]) => a - b)
  for (const [epoch, ask] of keys) {
    if (!isPrior(epoch, targetEpoch)) {
      throw new RangeError(`Invalid prior epoch ${epoch} for EpochHistoryBox(${targetEpoch})`)
    }
    if (ask.length !== ASK_BYTES) throw new RangeError(`Prior epoch ${epoch} ASK must be 32 bytes`)
  }
  const payload: typeof Payload.Type = {
    v: 1,
    accountId,
    maxPriorEpoch: keys.at(-1)?.[0] ?? 0,
    keys: Object.fromEntries(keys.map(([epoch, ask]) => [String(epoch), base64Encode(ask)])),
  }
  const plaintext = utf8Bytes(JSON.stringify(payload))
  const aad = aadOf(accountId, targetEpoch)
  const sealed = sealVx3e(plaintext, { suiteId, epochId: targetEpoch, epochBaseKey: askCurrent32, aad })
  zeroize(plaintext)
  return base64Encode(sealed)
}

export function openEpochHistoryBox(
  boxB64: string,
  ask32: Uint8Array,
  account: string,
  expectedEpoch: number,
): Map<number, Uint8Array<ArrayBuffer>> {
  const accountId = account.trim()
  const aad = aadOf(accountId, expectedEpoch)
  const { plaintext, header } = openVx3e(base64Decode(boxB64), { epochBaseKey: ask32, aad })
  if (header.epochId !== BigInt(expectedEpoch)) {
    // `payloadOf`, which wipes the plaintext otherwise, hasn't run yet.
    zeroize(plaintext)
    throw new Error(`EpochHistoryBox epoch mismatch: expected ${expectedEpoch}, got ${header.epochId}`)
  }
  const payload = payloadOf(plaintext)
  // Unreadable text makes the payload null and the left side undefined, so it ends in the same
  // error as a foreign account.
  if (payload?.accountId !== accountId) throw new Error('Malformed EpochHistoryBox payload')
  return new Map(
    Object.entries(payload.keys).map(([key, askB64]) => {
      // JSON has only strings as keys: `3` becomes 3, while `x` becomes NaN and `1.5` stays a
      // fraction, and `isPrior` refuses both.
      const epoch = Number(key)
      if (!isPrior(epoch, expectedEpoch)) throw new Error(`Invalid epoch key ${key} inside EpochHistoryBox`)
      const ask = base64Decode(askB64)
      if (ask.length !== ASK_BYTES) throw new Error(`Invalid ASK length for epoch ${epoch} inside EpochHistoryBox`)
      return [epoch, ask]
    }),
  )
}

function payloadOf(plaintext: Uint8Array) {
  try {
    return readPayload(new TextDecoder().decode(plaintext))
  } catch {
    return null
  } finally {
    // Runs on both paths, after the payload has been parsed. Its strings don't share these bytes,
    // so they stay whole.
    zeroize(plaintext)
  }
}

/**
 * For target 4 the epochs 1, 2 and 3 pass, but 0, 2.5 and 4 don't. For target 1 none passes, so
 * that box can only be empty.
 */
const isPrior = (epoch: number, target: number) => Number.isInteger(epoch) && epoch >= 1 && epoch < target

const aadOf = (accountId: string, epoch: number) => `vx.e2ee.history_box.v1:${accountId}:e${epoch}`
