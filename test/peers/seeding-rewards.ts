/*
 * Holds one account's reward status in memory and answers the routes that read and change it. A
 * submission has to be signed with a linked key, and its proofs are measured against the Merkle
 * root of `modelFile`, which is read once when the routes are made. Enough passes turn the quest
 * into an award, and a claim then moves the award's amount to the balance. Each change puts a new
 * object into `status`, so an answer given earlier keeps its values.
 */
import { readFileSync } from 'node:fs'
import { BLOCK_BYTES, blockHashes, HASH_BYTES, sha256, treeRoot } from '#platform/swarm/merkle.ts'
import type { SignedEvent, SwarmXpBlockProof, SwarmXpStatus } from '#shared/contracts/swarm-xp.ts'
import { validateNostrEvent } from '../../main/wallet/nostr.ts'

const btmh = '1220c0ffee'

/**
 * The cloud's account of who shares models, for one account: answers for the `routes` of the cloud's peer. There is one
 * model to share, and two checks are enough for an award. It believes only what is signed and proved. The account has
 * another computer, too.
 */
export function rewardRoutes(modelFile: string) {
  let status: SwarmXpStatus = {
    accountId: 'acc_ada',
    epoch: 'Week 53',
    refereePubkey: '',
    checkerPubkey: '',
    curve: 'v1',
    linkedSeederPubkeys: ['ab'.repeat(32)],
    totalXp: 120,
    weeklyXp: 20,
    level: 2,
    progressRatio: 0.2,
    currentLevelFloorXp: 100,
    nextLevelThresholdXp: 200,
    verifiedAwardsCount: 0,
    revokedAwardsCount: 0,
    claimableRewardMicros: 0,
    monthlyEarnedMicros: 4_000_000,
    monthlyCapMicros: 25_000_000,
    globalPoolRemainingMicros: 9e9,
    creditBalanceUsdMicros: 12_500_000,
    quests: [
      {
        questId: 'q1',
        title: 'Seed Qwen Mini (GGUF) 27B',
        btmh,
        piecesRoot: '',
        epoch: 'Week 53',
        tier: 'A',
        awardXp: 50,
        passCount: 0,
        minPasses: 2,
        distinctDays: 0,
        minDistinctDays: 1,
        awarded: false,
        awardEventId: null,
      },
    ],
    grants: [
      {
        grantId: 'g1',
        grantType: 'swarm_seed_epoch',
        reason: '',
        amountMicros: 1_000_000,
        revoked: false,
        grantedAtMs: 0,
        expiresAtMs: 30 * 86_400_000,
      },
    ],
  }
  const hashes = blockHashes(readFileSync(modelFile))
  // The hashes lie end to end in one buffer, so its length gives their count: 96 bytes of 32-byte
  // hashes are 3 blocks.
  const [piecesRoot, totalBlocks] = [treeRoot(hashes).toString('hex'), hashes.length / HASH_BYTES]

  return {
    'GET /api/xp/swarm/status': () => status,

    'POST /api/xp/swarm/link': ({ linkEvent }: { linkEvent: SignedEvent }) => {
      const { account_id: account, trainer } = JSON.parse(linkEvent.content)
      // The event must also name its own signer as the trainer; otherwise a valid signature could
      // link somebody else's key.
      const isGood = validateNostrEvent(linkEvent).ok && linkEvent.kind === 13_195 && trainer === linkEvent.pubkey
      if (!isGood || account !== status.accountId) return { ok: false, error: 'This key is not yours.' }
      status = { ...status, linkedSeederPubkeys: [...status.linkedSeederPubkeys, trainer] }
      return { ok: true, status }
    },

    'POST /api/xp/swarm/challenge': {
      challengeId: 'c1',
      challengeNonce: 'n1',
      btmh,
      piecesRoot,
      totalBlocks,
      blockIndices: [totalBlocks - 1, 0],
    },

    'POST /api/xp/swarm/challenge/submit': (answer: { proofs: SwarmXpBlockProof[]; responseEvent: SignedEvent }) => {
      const { proofs, responseEvent } = answer
      const isOwn = validateNostrEvent(responseEvent).ok && status.linkedSeederPubkeys.includes(responseEvent.pubkey)
      // As many proofs as the challenge has indices. One that leads to another root turns down the
      // whole submission, and the pass count stays as it was.
      if (!isOwn || proofs.length !== 2 || proofs.some((proof) => rootOf(proof) !== piecesRoot)) {
        return { ok: false, status }
      }
      const [quest] = status.quests
      const passCount = quest!.passCount + 1
      // With `minPasses` at 2, the first good submission gives 1 and no award, the second gives 2
      // and the award.
      const awarded = passCount >= quest!.minPasses
      status = { ...status, quests: [{ ...quest!, passCount, awarded }] }
      if (!awarded) return { ok: true, status, burstMs: 12 }
      // Fixed sums that fit the quest: 120 + 50 = 170 XP, and (170 - 100) / (200 - 100) = 0.7 of
      // the level. A further pass sets them again and adds nothing.
      status = { ...status, totalXp: 170, progressRatio: 0.7, verifiedAwardsCount: 1, claimableRewardMicros: 1_500_000 }
      return { ok: true, status, burstMs: 12, awardedEvent: { kind: 3193 } }
    },

    'POST /api/xp/swarm/claim': () => {
      // Read before `status` is replaced, because the answer still has to tell the amount. After
      // an award the balance becomes 12,500,000 + 1,500,000 = 14,000,000.
      const { claimableRewardMicros: grantedMicros, creditBalanceUsdMicros: balance } = status
      status = { ...status, claimableRewardMicros: 0, creditBalanceUsdMicros: balance + grantedMicros }
      return { status, grantedMicros }
    },
  }
}

/** Of the tree to which a block belongs, as its proof says. */
function rootOf({ blockBase64, blockIndex, siblings }: SwarmXpBlockProof): string {
  const block = Buffer.from(blockBase64, 'base64')
  // This text can't equal a root in hex, so the caller turns the proof down.
  if (block.length > BLOCK_BYTES) return 'too large'
  const root = siblings.reduce((node, sibling, height) => {
    const other = Buffer.from(sibling, 'hex')
    // Each bit of the index tells the side at one height, and the order changes the hash. Block 5
    // (binary 101) is right, then left, then right.
    const isRight = Math.floor(blockIndex / 2 ** height) % 2 === 1
    return sha256(Buffer.concat(isRight ? [other, node] : [node, other]))
  }, sha256(block))
  return root.toString('hex')
}
