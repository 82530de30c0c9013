/*
 * Asks the browser's WebAuthn for passkeys and takes a 32-byte secret from their PRF extension.
 * Registration and evaluation go the same way: trim the account id, stop at an obstacle, send a
 * request with the account's salt, then read the credential id and the secret from the answer.
 * Refusals and thrown errors alike become a PasskeyFailure with a reason, so callers look at `ok`
 * instead of catching. Nothing is kept between calls; the salt, computed anew from the account id,
 * ties one evaluation to the next.
 */
import { sha256Bytes } from '#shared/crypto/sha256.ts'
import { base64UrlEncode } from '#shared/text/base64.ts'
import { utf8Bytes } from '#shared/text/bytes.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { Bytes } from '../bytes.ts'
import { decodeBase64UrlStrict } from './web-local-record.ts'

const TIMEOUT_MS = 60_000
/**
 * A longer PRF output is cut to this length, and a shorter one counts as no secret.
 */
const SECRET_BYTES = 32
const PROGRAM_NAME = 'Vantrel'
/** ES256 and RS256. */
const ALGORITHMS = [-7, -257]

export interface PasskeyFailure {
  readonly ok: false
  readonly reason: 'cancelled' | 'unsupported' | 'error' | 'prf_unsupported'
  /** For people. */
  readonly message: string
}

export interface CreatedPasskey {
  readonly ok: true
  readonly credentialId: string
  readonly prfEnabled: boolean
  /** Not every authenticator gives it at once. */
  readonly prfOutput32?: Bytes
}

export interface EvaluatedPasskey {
  readonly ok: true
  readonly credentialId: string
  readonly prfOutput32: Bytes
}

export interface PasskeyOptions {
  readonly rpId?: string
  /**
   * Left out, it becomes 32 new random bytes for each request.
   */
  readonly challenge?: Uint8Array
  readonly timeoutMs?: number
  readonly signal?: AbortSignal
}

/** Whether passkeys can give a secret here: a PRF ("pseudo-random function") that answers only to the person. */
export const isPasskeyPrfAvailable = (): boolean =>
  globalThis.isSecureContext !== false &&
  typeof PublicKeyCredential !== 'undefined' &&
  'credentials' in navigator &&
  'subtle' in crypto

/** Always the same for an account, so that a passkey gives the same secret on every device. */
export function passkeyPrfSalt(accountId: string): Bytes {
  // Trimmed like the ids in the callers, so that " a " and "a" lead to the same salt. Another salt
  // would give another secret, and what was sealed with the old one would stay shut.
  const account = accountId.trim()
  if (!account) throw new Error('accountId must be non-empty to compute the Passkey PRF salt')
  return sha256Bytes(`vantrel.e2ee.prf.salt.v1:${account}`)
}

export async function createPasskeyPrfCredential({
  accountId,
  userName,
  userDisplayName,
  rpName,
  signal,
  ...options
}: PasskeyOptions & {
  readonly accountId: string
  readonly userName: string
  readonly userDisplayName?: string
  readonly rpName?: string
}): Promise<CreatedPasskey | PasskeyFailure> {
  const account = accountId.trim()
  // Checked before the browser is asked, so that a blank account or a missing API comes back as a
  // failure and no prompt appears.
  const missing = obstacleTo('registration', account)
  if (missing) return missing
  const name = userName.trim() || account
  const rpId = options.rpId?.trim()
  try {
    // A resident key is required because evaluation may name no credential, and then only a
    // discoverable passkey can be found. A blank `rpId` is left out, which makes the browser take
    // the page's own domain.
    const credential = await navigator.credentials.create({
      publicKey: {
        ...requestOf(account, options),
        rp: { name: rpName?.trim() || PROGRAM_NAME, ...(rpId && { id: rpId }) },
        user: { id: utf8Bytes(account), name, displayName: userDisplayName?.trim() || name },
        pubKeyCredParams: ALGORITHMS.map((alg) => ({ type: 'public-key', alg })),
        authenticatorSelection: { residentKey: 'required', userVerification: 'required' },
      },
      signal,
    })
    if (!isPublicKey(credential)) return failure('cancelled', 'Passkey registration was cancelled.')
    const credentialId = credentialIdOf(credential)
    if (!credentialId) return failure('error', 'Authenticator returned a passkey without a credential identifier.')
    const { enabled, secret } = prfOf(credential)
    // A secret in the answer proves support even where the authenticator doesn't report `enabled`.
    // The other way round, `prfEnabled` may be true with no secret yet; that takes an evaluation.
    const prfEnabled = enabled || secret !== undefined
    return { ok: true, credentialId, prfEnabled, ...(secret && { prfOutput32: secret }) }
  } catch (error) {
    return mapWebAuthnFailure(error)
  }
}

/** Asks for the secret of one of these passkeys, or of any when none is named. */
export async function evaluatePasskeyPrf(
  accountId: string,
  credentialIds: readonly (string | Uint8Array)[] = [],
  options: PasskeyOptions & { readonly userVerification?: UserVerificationRequirement } = {},
): Promise<EvaluatedPasskey | PasskeyFailure> {
  const account = accountId.trim()
  const missing = obstacleTo('evaluation', account)
  if (missing) return missing
  try {
    // Inside the `try`, so that an id whose decoding throws ends as a failure with the reason
    // "error".
    const ids = credentialIds.map((id) => (typeof id === 'string' ? decodeBase64UrlStrict(id) : new Uint8Array(id)))
    // Empty ids are dropped. When none is left, `allowCredentials` is left out as well, and the
    // browser may offer any discoverable passkey of the site.
    const allowed = ids.filter(({ length }) => length > 0)
    const rpId = options.rpId?.trim()
    const credential = await navigator.credentials.get({
      publicKey: {
        ...requestOf(account, options),
        ...(rpId && { rpId }),
        ...(allowed.length > 0 && { allowCredentials: allowed.map((id) => ({ type: 'public-key', id })) }),
        userVerification: options.userVerification ?? 'required',
      },
      signal: options.signal,
    })
    if (!isPublicKey(credential)) return failure('cancelled', 'Passkey authentication was cancelled.')
    const credentialId = credentialIdOf(credential)
    if (!credentialId) return failure('error', 'Authenticator returned a credential without an identifier.')
    const { secret } = prfOf(credential)
    if (secret) return { ok: true, credentialId, prfOutput32: secret }
    return failure(
      'prf_unsupported',
      'This passkey or authenticator did not return a 32-byte WebAuthn PRF secret. Use a Recovery Kit or QR/SAS device ' +
        'approval instead.',
    )
  } catch (error) {
    return mapWebAuthnFailure(error)
  }
}

function obstacleTo(what: 'registration' | 'evaluation', account: string): PasskeyFailure | undefined {
  if (!account) return failure('error', `accountId is required for Passkey PRF ${what}.`)
  if (isPasskeyPrfAvailable()) return undefined
  return failure('unsupported', 'WebAuthn Passkey PRF is not available in this browser.')
}

/**
 * Shared by registration and evaluation, so that both send the same salt for an account.
 */
const requestOf = (account: string, { challenge, timeoutMs = TIMEOUT_MS }: PasskeyOptions) => ({
  challenge: challenge ? new Uint8Array(challenge) : crypto.getRandomValues(new Uint8Array(32)),
  timeout: timeoutMs,
  extensions: { prf: { eval: { first: passkeyPrfSalt(account) } } },
})

const isPublicKey = (credential: Credential | null) => credential instanceof PublicKeyCredential

/**
 * Gives an empty string when the credential has neither form of id; both callers turn that into a
 * failure.
 */
const credentialIdOf = ({ id, rawId }: PublicKeyCredential) =>
  id?.trim() || (rawId ? base64UrlEncode(new Uint8Array(rawId)) : '')

function prfOf(credential: PublicKeyCredential): { enabled: boolean; secret?: Bytes } {
  const told = credential.getClientExtensionResults().prf
  const first = told?.results?.first
  // The result may be a buffer or a view into a larger one. Either way the bytes are copied, so
  // wiping them later doesn't touch the browser's object.
  const bytes = first && (ArrayBuffer.isView(first) ? viewed(first) : new Uint8Array(first))
  // 64 bytes give the first 32, while 16 bytes give `undefined`, which evaluation reports as
  // "prf_unsupported".
  const secret = bytes && bytes.length >= SECRET_BYTES ? bytes.slice(0, SECRET_BYTES) : undefined
  return { enabled: told?.enabled === true, secret }
}

/**
 * The inner array covers just the view's window, and the outer one copies it. Without offset and
 * length, neighbouring bytes of the buffer would get into the secret.
 */
const viewed = ({ buffer, byteOffset, byteLength }: ArrayBufferView) =>
  new Uint8Array(new Uint8Array(buffer, byteOffset, byteLength))

const failure = (reason: PasskeyFailure['reason'], message: string): PasskeyFailure => ({ ok: false, reason, message })

/** What the browser's refusals mean. */
export function mapWebAuthnFailure(error: unknown): PasskeyFailure {
  // Anything can be thrown, so null and undefined are replaced by an empty object before they are
  // taken apart.
  const { name, message } = (error ?? {}) as { name?: unknown; message?: unknown }
  const told = typeof message === 'string' ? message : messageOf(error)
  // Browsers use NotAllowedError for a prompt that was dismissed as well as for one that timed
  // out, so the two can't be told apart here.
  if (name === 'NotAllowedError' || name === 'AbortError') {
    return failure('cancelled', told || 'Passkey authentication was cancelled or timed out.')
  }
  if (name === 'NotSupportedError' || name === 'SecurityError') {
    return failure('unsupported', told || 'WebAuthn Passkey PRF is not supported in this context.')
  }
  return failure('error', told || 'WebAuthn Passkey PRF request failed.')
}
