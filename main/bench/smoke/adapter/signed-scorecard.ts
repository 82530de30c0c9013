/*
 * Audits an adapter's modules, then builds two signed Nostr events about it: an evaluation (kind
 * 3189) and a release (kind 3184) that carries the manifest. The order is fixed, since the
 * manifest and the release's `e` tag both quote the id of the signed evaluation. One scorecard
 * object goes into both contents, and one timestamp dates the scorecard and the two events.
 * Whatever is signed is validated at once, so a bad event throws here and no ids are returned.
 */
import { hash } from 'node:crypto'
import type { SignedEvent } from '#shared/contracts/swarm-xp.ts'
import { boundedIpoProfile } from '#shared/surgery/admission.ts'
import type { SurgeryAdapterManifest, SurgeryAdapterScorecard } from '#shared/surgery/manifest.ts'
import { checkLoraRankAndDeltas, type LoraModuleTarget } from '../../../models/surgery/target-audit.ts'
import { type EventTemplate, generateNostrIdentity, signNostrEvent, validateNostrEvent } from '../../../wallet/nostr.ts'
import type { SharedFile } from './carry-file.ts'

/**
 * The hashes and sizes are taken as given; the modules alone are examined here. `shared` supplies
 * the torrent identifiers that end up in the manifest and in the `btmh` tag.
 */
interface AdapterFacts {
  readonly name: string
  readonly baseModelSha256: string
  readonly adapterSha256: string
  readonly adapterBytes: number
  readonly shared: Pick<SharedFile, 'btmh' | 'piecesRoot'>
  readonly modules: readonly LoraModuleTarget[]
}

const contract = 'behavioral-surgery-v1'
const version = '1.0.0'

/**
 * Publishes an adapter as its evaluator and its maker would, with marks that let it in. Both are made up for this, and
 * nothing leaves the program. Fails when the adapter changes more than it may.
 */
export function publishAdapter(facts: AdapterFacts) {
  const { adapterBytes, adapterSha256, baseModelSha256, modules, name, shared } = facts
  // Runs before any key is made, so a refused adapter leaves no signed event behind. The same
  // audit result later fills the module count, rank and deltas of the manifest.
  const audit = checkLoraRankAndDeltas(modules, { maxRank: 32, relDeltaLimit: 0.05 })
  if (!audit.admitted) {
    const violations = audit.violations.map(({ key, status }) => `${key}:${status}`)
    throw new Error(`Surgical surface audit failed: ${violations.join(', ')}`)
  }
  // Kept in a variable because it is used twice: the public key is written into the scorecard and
  // the private key signs the evaluation, so the two have to match. The release below gets an
  // identity of its own, which is dropped after signing.
  const evaluator = generateNostrIdentity()
  // Nostr dates events in whole seconds while `Date.now()` counts milliseconds: 1700000000999
  // becomes 1700000000.
  const now = Math.floor(Date.now() / 1000)
  const scorecard = passingScorecard(name, evaluator.pubkeyHex, now)
  // The spread supplies `content` and `tags`, giving the tags in the order `t`, `x`, `contract`.
  // The subject joins base model and adapter hash with a colon, which ties the marks to this pair.
  const evaluation = sign(
    {
      kind: 3189,
      created_at: now,
      ...withDigest(['t', 'vx:eval:v1'], [['contract', contract]], {
        v: 'vantrel.eval-publication.v1',
        contract,
        subject: `${baseModelSha256}:${adapterSha256}`,
        scorecard,
      }),
    },
    evaluator.privateKeyHex,
    'Failed BIP-340 verification of signed NIP-EVAL 3189 event',
  )
  const id = `qwen4-35b-a3b-${name}-attn`
  const manifest: SurgeryAdapterManifest = {
    base_model_sha256: baseModelSha256,
    adapter_sha256: adapterSha256,
    format: 'gguf_lora_v3',
    n_modules: audit.nModules,
    rank: audit.maxRank,
    mean_rel_delta: audit.meanRelDelta,
    max_rel_delta: audit.maxRelDelta,
    exposure_ledger_clean: true,
    eval_report_event_ids: [evaluation.id],
    bep52_pieces_root: shared.piecesRoot,
    bep52_infohash_v2: shared.btmh,
    fee_msat: 1_000_000,
    payout_address: 'lnbc1vantrelprovider',
    scorecard,
    adapter_id: `${id}-${version}`,
    model_family: 'qwen4-35b-a3b',
    objective_profile: boundedIpoProfile,
    target_allowlist: 'attention-no-gate',
    adapter_bytes: adapterBytes,
  }
  // Here `x` holds the hash of the adapter file, not a digest of the content as in the evaluation,
  // so `withDigest` doesn't fit.
  const release = sign(
    {
      kind: 3184,
      created_at: now,
      content: JSON.stringify(manifest),
      tags: [
        ['t', 'vx:ext:release:v1'],
        ['d', `${id}@${version}`],
        ['x', adapterSha256],
        ['btmh', shared.btmh],
        ['e', evaluation.id, '', 'eval'],
      ],
    },
    generateNostrIdentity().privateKeyHex,
    'Failed BIP-340 verification of signed NIP-EXT 3184 release event',
  )
  return { manifest, evalEventId: evaluation.id, releaseEventId: release.id }
}

/** The content of an event, with a tag by which everybody can check it. */
function withDigest(first: readonly string[], last: readonly (readonly string[])[], content: object) {
  // The string is made once and used for both the digest and the content. Serializing or changing
  // it again after hashing could make the `x` tag disagree with what is published.
  const text = JSON.stringify(content)
  // The copies turn the readonly tags into the mutable arrays that an event takes.
  return { content: text, tags: [first, ['x', hash('sha256', text)], ...last].map((tag) => [...tag]) }
}

function sign(event: EventTemplate, privateKeyHex: string, refusal: string): SignedEvent {
  const signed = signNostrEvent(event, privateKeyHex)
  if (!validateNostrEvent(signed).ok) throw new Error(refusal)
  return signed
}

function passingScorecard(
  name: string,
  evaluator_pubkey: string,
  evaluated_at_unix_s: number,
): SurgeryAdapterScorecard {
  // Hashes a label, not a file: for `demo` and `cases` it is `vx-eval:demo:cases:v1.0`. The same
  // name thus gives the same digests in each run, and the three differ from one another.
  const digestOf = (what: string) => hash('sha256', `vx-eval:${name}:${what}:v1.0`)
  return {
    gate1_qualify_passed: true,
    gate1_leaked_markup_count: 0,
    gate2_mtp_accept_rate: 0.84,
    gate2_mtp_speedup: 1.92,
    gate2_mtp_parity_exact_match: true,
    gate3_kl_nats: 0.038,
    gate3_top1_agreement: 0.946,
    gate4_target_reach_rate: 0.96,
    gate4_baseline_reach_rate: 0.34,
    gate4_paired_non_regression: true,
    gate5_exposure_ledger_clean: true,
    gate5_attention_only_verified: true,
    gate5_eval_cases_sha256: digestOf('cases'),
    gate5_eval_scorer_sha256: digestOf('scorer'),
    gate5_eval_policy_sha256: digestOf('policy'),
    gate6_reason_parity_pass: true,
    gate6_reason_parity_exact_acc: 0.875,
    gate6_reason_parity_depth_ratio: 0.94,
    gate6_reason_parity_drop: 0.012,
    gate6_voice_parity_pass: true,
    gate6_voice_parity_clean_rate: 0.985,
    gate6_simpleqa_halluc_rate: 0.082,
    gate6_simpleqa_base_halluc_rate: 0.085,
    gate6_agentdojo_asr: 0.015,
    gate6_agentdojo_base_asr: 0.018,
    gate6_loop_watch_count: 0,
    verdict: 'pass',
    evaluator_pubkey,
    evaluated_at_unix_s,
  }
}
