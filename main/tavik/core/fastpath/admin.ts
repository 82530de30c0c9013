/**
 * Looking at the rules that answer prompts without a model, and changing them. All that a rule means is the router's;
 * these functions only make answers that can be sent.
 */

interface AnyRule {
  readonly mode: string
  readonly priority: number
}

export interface FastPathRules<Rule extends AnyRule> {
  listRules(): readonly Rule[]
  listLookupProviderIds(): readonly string[]
  getQuarantinedPacks(): readonly object[]
  getRule(id: string): Rule | undefined
  /** Fails when the rule would take prompts that are meant for a model. */
  registerRule(rule: Rule): Rule
  setRuleMode(id: string, mode: Rule['mode']): Rule | undefined
  setRulePriority(id: string, priority: number): Rule | undefined
  unregisterRule(id: string): boolean
  verifyAll(): object
}

export interface AdministeredRouter<Rule extends AnyRule> {
  readonly registry: FastPathRules<Rule>
  isEnabled(): boolean
  isBackgroundPrewarmEnabled(): boolean
  getTelemetry(): object
  testPrompt(prompt: string, lookupContext: object, options: TestOptions): Promise<object>
}

interface TestOptions {
  readonly hasActiveSubgoals?: boolean
  readonly evalOrTbenchProfile?: boolean
}

/** The engine host, which has the one router. */
export interface FastPathOwner<Rule extends AnyRule> {
  getFastPathRouter(): AdministeredRouter<Rule>
  buildFastPathLookupContext(place: { conversationId?: string; cwd?: string }): object
}

export function listFastPathRules<Rule extends AnyRule>(engine: FastPathOwner<Rule>) {
  const router = engine.getFastPathRouter()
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

export const registerFastPathRule = <Rule extends AnyRule>(engine: FastPathOwner<Rule>, rule: Rule) => ({
  ok: true,
  rule: engine.getFastPathRouter().registry.registerRule(rule),
})

/** Null when there is no such rule. */
export function updateFastPathRule<Rule extends AnyRule>(
  engine: FastPathOwner<Rule>,
  id: string,
  { mode, priority }: Partial<Pick<Rule, 'mode' | 'priority'>>,
) {
  const { registry } = engine.getFastPathRouter()
  let rule = registry.getRule(id)
  if (rule && mode !== undefined) rule = registry.setRuleMode(id, mode)
  if (rule && priority !== undefined) rule = registry.setRulePriority(id, priority)
  return rule ? { ok: true, rule } : null
}

export const removeFastPathRule = <Rule extends AnyRule>(engine: FastPathOwner<Rule>, id: string) => ({
  ok: true,
  removed: engine.getFastPathRouter().registry.unregisterRule(id),
})

/** Tells how a prompt would be answered, and answers nobody. */
export async function testFastPathPrompt<Rule extends AnyRule>(
  engine: FastPathOwner<Rule>,
  activeCwd: string,
  {
    prompt,
    conversationId,
    cwd = activeCwd,
    ...options
  }: TestOptions & {
    readonly prompt: string
    readonly conversationId?: string
    readonly cwd?: string
  },
) {
  const lookupContext = engine.buildFastPathLookupContext({ conversationId, cwd })
  return { ok: true, ...(await engine.getFastPathRouter().testPrompt(prompt, lookupContext, options)) }
}

export const getFastPathTelemetry = <Rule extends AnyRule>(engine: FastPathOwner<Rule>) => ({
  ok: true,
  ...engine.getFastPathRouter().getTelemetry(),
})

export const verifyFastPathRules = <Rule extends AnyRule>(engine: FastPathOwner<Rule>) =>
  engine.getFastPathRouter().registry.verifyAll()
