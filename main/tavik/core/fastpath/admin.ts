import type { FastPathTest as Prompt } from '../../../tools/host/tavik-operations.ts'
import type { FastPathLookupContext } from './lookup.ts'
import type { FastPathMiningOptions, FastPathMiningTurn } from './mine-rules.ts'
import type { FastPathSituation, TavikFastPathRouter } from './router.ts'
import type { FastPathRule } from './rule.ts'

/**
 * Looking at the rules that answer prompts without a model, and changing them. All that a rule means is the router's;
 * these functions only make answers that can be sent.
 */

/** Whoever has the one router. */
export interface FastPathOwner {
  readonly router: TavikFastPathRouter
  describePlace(place: { readonly conversationId?: string; readonly cwd?: string }): Promise<FastPathLookupContext>
}

export function listFastPathRules({ router }: FastPathOwner) {
  const rules = router.registry.listRules()
  return {
    ok: true,
    enabled: router.isEnabled(),
    backgroundPrewarmEnabled: router.isBackgroundPrewarmEnabled(),
    count: rules.length,
    rules,
    lookupProviders: router.registry.listLookupProviderIds(),
    quarantinedPacks: router.registry.getQuarantinedPacks(),
  }
}

/** Fails when it is no rule, or when it would take prompts that are meant for a model. */
export const registerFastPathRule = ({ router }: FastPathOwner, rule: unknown) => ({
  ok: true,
  rule: router.registry.registerRule(rule),
})

/** Null when there is no such rule. */
export function updateFastPathRule(
  { router: { registry } }: FastPathOwner,
  id: string,
  { mode, priority }: Partial<Pick<FastPathRule, 'mode' | 'priority'>>,
) {
  let rule = registry.getRule(id)
  if (rule && mode !== undefined) rule = registry.setRuleMode(id, mode)
  if (rule && priority !== undefined) rule = registry.setRulePriority(id, priority)
  return rule ? { ok: true, rule } : null
}

export const removeFastPathRule = ({ router }: FastPathOwner, id: string) => ({
  ok: true,
  removed: router.registry.unregisterRule(id),
})

export type FastPathTest = Prompt & Pick<FastPathSituation, 'hasActiveSubgoals' | 'evalOrTbenchProfile'>

/** Tells how a prompt would be answered, and answers nobody. */
export async function testFastPathPrompt(
  owner: FastPathOwner,
  activeCwd: string,
  { prompt, conversationId, cwd = activeCwd, ...situation }: FastPathTest,
) {
  const place = await owner.describePlace({ conversationId, cwd })
  return { ok: true, ...(await owner.router.testPrompt(prompt, place, situation)) }
}

export const getFastPathTelemetry = ({ router }: FastPathOwner) => ({ ok: true, ...router.telemetry.snapshot() })

export const verifyFastPathRules = ({ router }: FastPathOwner) => router.registry.verifyAll()

export function mineFastPathCandidates(
  { router }: FastPathOwner,
  turns: readonly FastPathMiningTurn[],
  options?: FastPathMiningOptions,
) {
  const candidates = router.mineCandidates(turns, options)
  return { ok: true, scannedTurns: turns.length, count: candidates.length, candidates }
}
