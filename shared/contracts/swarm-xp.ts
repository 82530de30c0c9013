import { Schema } from 'effect'
import { flag, maybeNumber, number, text } from '../json/schemas.ts'

/** Points for sharing model files: how a computer proves that it has one, and what the account got for it. */

/** Sharers, model servers, trainers, examiners and builders. */
export const XpClass = Schema.Literals(['drifter', 'stoba', 'wizard', 'rogue', 'builder'])
export type XpClass = typeof XpClass.Type

/** A signed Nostr event. */
export const SignedEvent = Schema.Struct({
  pubkey: text,
  /** In seconds. */
  created_at: number,
  kind: number,
  tags: Schema.Array(Schema.Array(text)),
  content: text,
  id: text,
  sig: text,
})
export interface SignedEvent extends Schema.Schema.Type<typeof SignedEvent> {}

/** Asks for blocks of a file, which only who has it can give. */
export const SwarmXpChallenge = Schema.Struct({
  challengeId: text,
  challengeNonce: text,
  btmh: text,
  piecesRoot: text,
  totalBlocks: number,
  /** In the order in which they are proved; one can stand there twice. */
  blockIndices: Schema.Array(number),
  /** Where the file may lie here. */
  filePath: Schema.optional(text),
})
export interface SwarmXpChallenge extends Schema.Schema.Type<typeof SwarmXpChallenge> {}

export const SwarmXpBlockProof = Schema.Struct({
  blockIndex: number,
  blockBase64: text,
  /** The hashes beside the block's own, from the blocks up to the root. */
  siblings: Schema.Array(text),
})
export interface SwarmXpBlockProof extends Schema.Schema.Type<typeof SwarmXpBlockProof> {}

export const SwarmXpChallengeAnswer = Schema.Struct({
  challengeId: text,
  seederPubkey: text,
  proofs: Schema.Array(SwarmXpBlockProof),
  responseEvent: SignedEvent,
  elapsedMs: number,
})
export interface SwarmXpChallengeAnswer extends Schema.Schema.Type<typeof SwarmXpChallengeAnswer> {}

/** A file that earns points when it was shared on enough days. */
export const SwarmXpQuest = Schema.Struct({
  questId: text,
  title: text,
  btmh: text,
  piecesRoot: text,
  epoch: text,
  tier: Schema.Literals(['S', 'A', 'B']),
  awardXp: number,
  passCount: number,
  minPasses: number,
  distinctDays: number,
  minDistinctDays: number,
  awarded: flag,
  awardEventId: Schema.NullOr(text),
})
export interface SwarmXpQuest extends Schema.Schema.Type<typeof SwarmXpQuest> {}

export const SwarmXpGrant = Schema.Struct({
  grantId: text,
  grantType: text,
  reason: text,
  amountMicros: number,
  grantedAtMs: number,
  expiresAtMs: number,
  revoked: flag,
})
export interface SwarmXpGrant extends Schema.Schema.Type<typeof SwarmXpGrant> {}

/** Money is in millionths of a US dollar. */
export const SwarmXpStatus = Schema.Struct({
  accountId: text,
  /** The period that is rewarded now. */
  epoch: text,
  refereePubkey: text,
  checkerPubkey: text,
  linkedSeederPubkeys: Schema.Array(text),
  totalXp: number,
  weeklyXp: number,
  level: number,
  /** Name of the rule by which points make levels. */
  curve: text,
  currentLevelFloorXp: number,
  nextLevelThresholdXp: number,
  progressRatio: number,
  quests: Schema.Array(SwarmXpQuest),
  verifiedAwardsCount: number,
  revokedAwardsCount: number,
  claimableRewardMicros: number,
  monthlyEarnedMicros: number,
  monthlyCapMicros: number,
  globalPoolRemainingMicros: number,
  creditBalanceUsdMicros: number,
  grants: Schema.Array(SwarmXpGrant),
  drifterXp: maybeNumber,
  stobaXp: maybeNumber,
  stobaAwardsCount: maybeNumber,
  promoClaimsHalted: Schema.optional(flag),
  buyerFundedPayoutMicros: maybeNumber,
})
export interface SwarmXpStatus extends Schema.Schema.Type<typeof SwarmXpStatus> {}
