/** A module that an adapter changes, and how much. */
export interface LoraModuleTarget {
  readonly key: string
  readonly rank: number
  /**
   * Size of the change relative to the module's own weights: 0.15 is 15 percent.
   */
  readonly relDelta: number
}

export type TargetStatus = 'ok' | 'invalid_input' | 'rank_out_of_range' | 'target_forbidden' | 'delta_exceeded'

export interface TargetAudit {
  readonly admitted: boolean
  readonly nModules: number
  readonly maxRank: number
  readonly meanRelDelta: number
  readonly maxRelDelta: number
  readonly violations: readonly { readonly key: string; readonly status: TargetStatus }[]
}

/**
 * Holds whatever the caller allows: a maxRank of 200 still ends at 128.
 */
const MOST_RANK = 128

/**
 * Found anywhere in the key, with case counting, and stronger than an allowed ending: a key with
 * .mlp. in it is refused even if it ends in .o_proj.
 */
const forbiddenParts = [
  ...['gate_proj', '.g_proj', 'attn_gate', 'experts', '.mlp.', 'ffn_', 'router', 'vision', 'audio'],
  ...['mm_projector', 'embed_tokens', 'lm_head', '.mtp.', 'nextn', '.ple.'],
]
const allowedSuffixes = [
  ...['.q_proj', '.k_proj', '.v_proj', '.o_proj', '.qkv_proj', '.in_proj_qkv', '.out_proj', '.q_a_proj', '.q_b_proj'],
  ...['.kv_a_proj_with_mqa', '.kv_b_proj', '.attn_q.weight', '.attn_k.weight', '.attn_v.weight'],
  ...['.attn_output.weight', '.attn_qkv.weight', '.ssm_out.weight'],
]

/** Whether an adapter only changes how the model attends, and not too much. Gives the figures for its manifest, too. */
export function checkLoraRankAndDeltas(
  targets: readonly LoraModuleTarget[],
  { maxRank = 64, relDeltaLimit = 0.15 } = {},
): TargetAudit {
  const rankLimit = Math.min(MOST_RANK, maxRank)
  const violations = targets.flatMap((target) => {
    const status = checkLoraTarget(target, relDeltaLimit)
    // The caller's rank limit is looked at last, so a target that already failed keeps its first
    // status.
    if (status === 'ok' && target.rank <= rankLimit) return []
    return [{ key: target.key, status: status === 'ok' ? 'rank_out_of_range' : status }]
  })
  // Without this an empty list would have no violations and be admitted.
  if (targets.length === 0) violations.push({ key: '<empty>', status: 'invalid_input' })
  // NaN, infinite and negative deltas are kept out of the figures, or a single one could spoil the
  // mean and the maximum.
  const deltas = targets.map(({ relDelta }) => relDelta).filter(isAmount)
  return {
    admitted: violations.length === 0,
    nModules: targets.length,
    maxRank: Math.max(0, ...targets.map(({ rank }) => rank).filter(Number.isFinite)),
    meanRelDelta: deltas.reduce((sum, delta) => sum + delta, 0) / Math.max(1, targets.length),
    maxRelDelta: Math.max(0, ...deltas),
    violations,
  }
}

/**
 * The first check that fails names the status, so a bad rank hides a forbidden key. The default
 * limit of 0.05 holds for direct calls only; the audit above passes its own, normally 0.15.
 */
export function checkLoraTarget({ key, rank, relDelta }: LoraModuleTarget, limit = 0.05): TargetStatus {
  if (!key || !isAmount(relDelta) || !isAmount(limit) || limit === 0) return 'invalid_input'
  if (!Number.isInteger(rank) || rank < 1 || rank > MOST_RANK) return 'rank_out_of_range'
  const isForbidden = forbiddenParts.some((part) => key.includes(part))
  if (isForbidden || !allowedSuffixes.some((suffix) => key.endsWith(suffix))) return 'target_forbidden'
  // A delta equal to the limit still passes.
  return relDelta > limit ? 'delta_exceeded' : 'ok'
}

const isAmount = (value: number) => Number.isFinite(value) && value >= 0
