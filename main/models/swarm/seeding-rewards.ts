import { stat } from 'node:fs/promises'
import type { SignedEvent, SwarmXpChallenge, SwarmXpChallengeAnswer } from '#shared/contracts/swarm-xp.ts'
import type { SeedingRewardCalls } from '#shared/ipc/calls/local-models.ts'
import { listOf, numberOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import { runInThread } from '../../base/thread.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import type { NostrIdentity } from '../../wallet/nostr.ts'
import { proveBlocks, type SwarmXpFileIndex, swarmXpProofDigest } from './xp-proofs.ts'

export interface SeedingRewardsOptions {
  /** Of the key that the account knows this computer by. */
  readonly secret: SecretSlot
  /** Those that are shared. Nothing of any other one is told. */
  readonly listFiles: () => readonly string[]
  /** The root of a file's hash tree, as whoever shares it has told. */
  readonly findRoot: (file: string) => string | undefined
}

/** That of a large model takes a few hundred megabytes. */
const MOST_INDEXES = 4
/** An answer holds each of them whole: 16 MB in all. */
const MOST_BLOCKS = 1024

const LINK_KIND = 13_195
const RESPONSE_KIND = 27_236

/** Most runs of the program never sign anything. */
const signing = () => import('../../wallet/nostr.ts')
const indexing = runInThread<typeof import('./xp-proofs.ts')>(new URL('./xp-proofs.ts', import.meta.url))

/** Proves to the cloud that this computer has the model files that it shares, for which the account earns points. */
export class SeedingRewards {
  readonly #options: SeedingRewardsOptions
  #key: Promise<NostrIdentity> | undefined
  /** Of files that were asked for. One holds while nobody touches its file. */
  readonly #indexes = new Map<string, SwarmXpFileIndex>()

  constructor(options: SeedingRewardsOptions) {
    this.#options = options
  }

  async getIdentity() {
    const { npub, pubkeyHex } = await this.#identity()
    return { pubkeyHex, npub, seedableFileCount: this.#options.listFiles().length }
  }

  /** Says that this computer works for an account. */
  async signSwarmXpKeyLinkEvent(accountId: string) {
    const { npub, privateKeyHex, pubkeyHex } = await this.#identity()
    const content = { v: 1, requires: [], type: 'link', trainer: pubkeyHex, account_id: accountId }
    const linkEvent = await sign(privateKeyHex, LINK_KIND, content, [
      ['t', 'vx:xp:link:v1'],
      ['p', pubkeyHex],
    ])
    return { pubkeyHex, npub, linkEvent }
  }

  async answerSwarmXpChallenge(challenge: SwarmXpChallenge): Promise<SwarmXpChallengeAnswer> {
    const startedAt = Date.now()
    const { privateKeyHex, pubkeyHex } = await this.#identity()
    const { btmh, challengeId, challengeNonce, piecesRoot } = challenge
    const { file, index } = await this.#find(challenge)
    const proofs = await proveBlocks(file, index, challenge)
    const content = {
      v: 1,
      type: 'swarm-challenge-response',
      challenge_id: challengeId,
      challenge_nonce: challengeNonce,
      btmh,
      pieces_root: piecesRoot,
      proof_root_digest: swarmXpProofDigest(proofs),
    }
    const responseEvent = await sign(privateKeyHex, RESPONSE_KIND, content, [
      ['t', 'vx:swarm:challenge-response:v1'],
      ['x', btmh],
      ['d', challengeId],
    ])
    const elapsedMs = Math.max(1, Date.now() - startedAt)
    return { challengeId, seederPubkey: pubkeyHex, proofs, responseEvent, elapsedMs }
  }

  /** Files of which the root is known and another one aren't read at all: that would take minutes for each. */
  async #find({ filePath, piecesRoot }: SwarmXpChallenge): Promise<{ file: string; index: SwarmXpFileIndex }> {
    const { findRoot, listFiles } = this.#options
    const byKnowledge = (file: string) => (file === filePath ? 0 : [piecesRoot, undefined].indexOf(findRoot(file)))
    const candidates = listFiles()
      .filter((file) => byKnowledge(file) >= 0)
      .sort((a, b) => byKnowledge(a) - byKnowledge(b))
    for (const file of candidates) {
      const index = await this.#indexOf(file).catch((error) => logNonFatalError('swarm-xp', error, file))
      if (index?.piecesRoot === piecesRoot) return { file, index }
    }
    throw new Error(`No verified local model file matches BEP 52 piecesRoot ${piecesRoot.slice(0, 16)}...`)
  }

  async #indexOf(file: string): Promise<SwarmXpFileIndex> {
    const { mtimeMs, size } = await stat(file)
    const known = this.#indexes.get(file)
    if (known?.bytes === size && known.modifiedMs === mtimeMs) return known
    const index = await indexing('indexSwarmXpFile', [file])
    this.#indexes.delete(file)
    this.#indexes.set(file, index)
    const [oldest] = this.#indexes.keys()
    if (this.#indexes.size > MOST_INDEXES && oldest) this.#indexes.delete(oldest)
    return index
  }

  #identity(): Promise<NostrIdentity> {
    this.#key ??= this.#openKey()
    return this.#key
  }

  /** A new key that can't be kept is used until the program ends. */
  async #openKey(): Promise<NostrIdentity> {
    const { generateNostrIdentity, nostrIdentity } = await signing()
    const { secret } = this.#options
    try {
      const key = secret.load()?.trim()
      if (key && /^[0-9a-f]{64}$/.test(key)) return nostrIdentity(key)
    } catch (error) {
      logNonFatalError('desktop/swarm-controller', error, 'swarm-xp-key-load')
    }
    const identity = generateNostrIdentity()
    try {
      secret.save(identity.privateKeyHex)
    } catch (error) {
      logNonFatalError('desktop/swarm-controller', error, 'swarm-xp-key-save')
    }
    return identity
  }
}

async function sign(privateKeyHex: string, kind: number, content: object, tags: string[][]): Promise<SignedEvent> {
  const { signNostrEvent } = await signing()
  return signNostrEvent({ created_at: Date.now() / 1000, kind, tags, content: JSON.stringify(content) }, privateKeyHex)
}

export const seedingRewardInvokes = invokeFamily<SeedingRewardCalls, SeedingRewards>({
  localModelGetSwarmXpIdentity: (rewards) => rewards.getIdentity(),

  localModelSignSwarmXpLink(rewards, said) {
    const accountId = trimmedTextOf(said.accountId)
    if (!accountId) throw new Error('accountId is required to sign a Seeder Key link.')
    return rewards.signSwarmXpKeyLinkEvent(accountId)
  },

  async localModelAnswerSwarmXpChallenge(rewards, said) {
    const text = (value: unknown) => trimmedTextOf(value) ?? ''
    const challenge = {
      challengeId: text(said.challengeId),
      challengeNonce: text(said.challengeNonce),
      btmh: text(said.btmh),
      piecesRoot: text(said.piecesRoot),
      totalBlocks: Math.trunc(numberOf(said.totalBlocks) ?? 0),
      blockIndices: listOf(said.blockIndices, (index) => (isCount(index) ? index : null)),
      filePath: trimmedTextOf(said.filePath),
    }
    const { blockIndices, btmh, challengeId, challengeNonce, piecesRoot, totalBlocks } = challenge
    const isWhole = [challengeId, challengeNonce, btmh, piecesRoot].every(Boolean)
    const isAnswerable = blockIndices.length > 0 && blockIndices.length <= MOST_BLOCKS
    if (!isWhole || totalBlocks < 1 || !isAnswerable) throw new Error('Invalid Swarm XP challenge payload.')
    return { answer: await rewards.answerSwarmXpChallenge(challenge) }
  },
})

const isCount = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 0
