/*
 * Turns calls into requests to the signer's Unix socket and has the shared contract readers shape
 * the answers. Each operation builds a record with an `op`, and all of them pass through
 * `request`, which adds the socket path and the time limit. The client keeps only these two, so
 * calls don't depend on each other; the grant epoch comes with each call and is 1 when left out.
 */
import { Context, Layer } from 'effect'
import {
  readSessionToken,
  readSignature,
  readSignerAnswer,
  readSignerPubkey,
  readSignerStatus,
  readSpending,
  type SignerDomain,
} from '#shared/contracts/vantrel-os.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import { signerSocketPath } from './places.ts'
import { requestUnixSocketJson, type SocketClientOptions, socketTimeoutMs } from './socket-request.ts'

/** Asks the service that holds the computer's key and watches what it spends. */
export class VantrelOsSignerClient {
  /**
   * Never null, unlike the compositor's: without a setting it falls back to a fixed path.
   */
  readonly #socketPath: string
  readonly #timeoutMs: number

  constructor({ env = process.env, socketPath, timeoutMs = socketTimeoutMs }: SocketClientOptions = {}) {
    this.#socketPath = signerSocketPath(env, socketPath)
    this.#timeoutMs = timeoutMs
  }

  /**
   * The default also applies when a caller passes `undefined`, which is how the methods below hand
   * on a limit they weren't given.
   */
  request(request: JsonRecord, timeoutMs = this.#timeoutMs): Promise<JsonRecord> {
    return requestUnixSocketJson(this.#socketPath, request, timeoutMs)
  }

  async status(timeoutMs?: number) {
    return readSignerStatus(await this.request({ op: 'status' }, timeoutMs))
  }

  async pubkey(timeoutMs?: number) {
    return readSignerPubkey(await this.request({ op: 'pubkey' }, timeoutMs))
  }

  async signNostr(event: UnsignedEvent, timeoutMs?: number) {
    const { content, createdAt = 0, domain, grantEpoch = 1, kind, tags = [] } = event
    // Tags travel as JSON text: the list `[['t', 'x']]` is sent as `[["t","x"]]` in a string,
    // while a string goes out unchanged.
    const request = {
      op: 'sign_nostr',
      domain,
      kind: Math.trunc(kind),
      content,
      tags: typeof tags === 'string' ? tags : JSON.stringify(tags),
      grant_epoch: grantEpoch,
      created_at: createdAt,
    }
    return readSignature(await this.request(request, timeoutMs))
  }

  async authorizeSpend({ amountCents, domain, grantEpoch = 1, memo }: Spending, timeoutMs?: number) {
    // Fractions of a cent are cut off, so 199.9 is sent as 199. An empty memo is left out
    // altogether.
    const request = {
      op: 'spend',
      domain,
      amount_cents: Math.trunc(amountCents),
      grant_epoch: grantEpoch,
      ...(memo && { memo }),
    }
    return readSpending(await this.request(request, timeoutMs))
  }

  async mintSessionToken({ domain, grantEpoch = 1, scope, ttlSeconds }: TokenWish, timeoutMs?: number) {
    // An empty scope becomes `default` as well, not just an absent one. The lifetime is cut to
    // whole seconds, so 0.5 is sent as 0.
    const request = {
      op: 'mint_token',
      domain,
      scope: scope || 'default',
      ttl_s: Math.trunc(ttlSeconds),
      grant_epoch: grantEpoch,
    }
    return readSessionToken(await this.request(request, timeoutMs))
  }

  /** Says yes to a spending that needs a person. */
  async approve(approvalId: string, timeoutMs?: number) {
    return readSpending(await this.request({ op: 'approve', approval_id: approvalId }, timeoutMs))
  }

  /** Ends whatever was granted so far. */
  async revokeEpoch(timeoutMs?: number) {
    return readSignerAnswer(await this.request({ op: 'revoke_epoch' }, timeoutMs))
  }
}

export class VantrelOsSignerService extends Context.Service<VantrelOsSignerService, VantrelOsSignerClient>()(
  '@vantrelinc/agent/VantrelOsSignerService',
) {
  static readonly layer = Layer.sync(this, () => new VantrelOsSignerClient())
}

/**
 * What signing, spending and tokens have in common: the domain asked for and the epoch of the
 * grant.
 */
interface Granted {
  readonly domain: string
  readonly grantEpoch?: number
}

export interface UnsignedEvent extends Granted {
  readonly kind: number
  readonly content: string
  /** A list, or its JSON. */
  readonly tags?: string | readonly (readonly string[])[]
  readonly createdAt?: number
}

export interface Spending extends Granted {
  readonly amountCents: number
  readonly memo?: string
}

/**
 * Narrows `domain` to the known signer domains, where the other two requests take any string.
 */
export interface TokenWish extends Granted {
  readonly domain: SignerDomain
  readonly scope?: string
  readonly ttlSeconds: number
}
