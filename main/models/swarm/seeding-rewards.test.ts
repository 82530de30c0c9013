import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Schema } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import { sha256 } from '#platform/swarm/merkle.ts'
import { SwarmXpChallengeAnswer } from '#shared/contracts/swarm-xp.ts'
import { validateNostrEvent } from '../../wallet/nostr.ts'
import { SeedingRewards, seedingRewardInvokes } from './seeding-rewards.ts'
import { swarmXpProofDigest } from './xp-proofs.ts'

const block = 16_384

test('whoever asks for blocks of a shared file can check that it is here', async () => {
  const rootDir = await mkdtemp(path.join(tmpdir(), 'rewards-'))
  onTestFinished(() => rm(rootDir, { recursive: true }))
  const [first, second, third] = [Buffer.alloc(block, 1), Buffer.alloc(block, 2), Buffer.from('!')]
  const files = ['gone.gguf', 'other.gguf', 'model.gguf'].map((name) => path.join(rootDir, name))
  await writeFile(files[1]!, 'GGUF')
  await writeFile(files[2]!, Buffer.concat([first, second, third]))
  const pair = (left: Buffer, right: Buffer) => sha256(Buffer.concat([left, right]))
  const [left, zero] = [pair(sha256(first), sha256(second)), Buffer.alloc(32)]
  const piecesRoot = pair(left, pair(sha256(third), zero)).toString('hex')

  let key: string | null = 'A'.repeat(64)
  const secret = {
    load: () => key,
    save: (saved: string) => {
      key = saved
    },
    clear() {},
  }
  const open = () => new SeedingRewards({ secret, listFiles: () => files, findRoot: () => undefined })
  const invokes = seedingRewardInvokes(open)
  const identity = await invokes.localModelGetSwarmXpIdentity!({})
  expect(identity).toMatchObject({ ok: true, seedableFileCount: 3, npub: expect.stringMatching(/^npub1.{58}$/) })

  const challenge = { challengeId: 'c', challengeNonce: 'n', btmh: 'b', piecesRoot, totalBlocks: 3 }
  const said = await invokes.localModelAnswerSwarmXpChallenge!({ ...challenge, blockIndices: [2, 0] })
  const answer = Schema.decodeUnknownSync(SwarmXpChallengeAnswer)(said.answer)
  expect(answer.seederPubkey).toBe(identity.pubkeyHex) // it was kept
  expect(answer.proofs).toEqual([
    { blockIndex: 2, blockBase64: 'IQ==', siblings: [zero, left].map((hash) => hash.toString('hex')) },
    {
      blockIndex: 0,
      blockBase64: first.toString('base64'),
      siblings: [sha256(second), pair(sha256(third), zero)].map((hash) => hash.toString('hex')),
    },
  ])
  expect(validateNostrEvent(answer.responseEvent)).toEqual({ ok: true })
  expect(JSON.parse(answer.responseEvent.content).proof_root_digest).toBe(swarmXpProofDigest(answer.proofs))

  const ask = (more: object) => invokes.localModelAnswerSwarmXpChallenge!({ ...challenge, blockIndices: [1], ...more })
  await expect(ask({ blockIndices: [3] })).rejects.toThrow('block index 3 out of bounds (total 3)')
  for (const blockIndices of ['all', Array(1025).fill(0)]) {
    await expect(ask({ blockIndices })).rejects.toThrow('Invalid Swarm XP challenge payload.')
  }
  // Nothing is told of a file that isn't shared.
  const keeper = new SeedingRewards({ secret, listFiles: () => [], findRoot: () => undefined })
  await expect(keeper.answerSwarmXpChallenge({ ...challenge, blockIndices: [1], filePath: files[2]! })).rejects.toThrow(
    'No verified',
  )
})
