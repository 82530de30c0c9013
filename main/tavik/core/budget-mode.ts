/** How thorough the person wants the work to be. */
export type BudgetMode = 'thorough' | 'fast' | 'minimal-actions'

/** What counts until a person asks for another. */
export const usualBudgetMode: BudgetMode = 'thorough'

const requests: readonly (readonly [BudgetMode, RegExp])[] = [
  ['thorough', /^\/goal\b|^\[Objective Verification|\bthorough\s+mode\b/i],
  ['fast', /^\/fast\b|\bfast\s+mode\b/i],
  ['minimal-actions', /^\/minimal(-actions)?\b|\bminimal[- ]actions\s+mode\b/i],
]

const aims: Readonly<Record<BudgetMode, string>> = {
  thorough: 'prioritize `Pass@1` accuracy and full end-to-end verification (`$0.00` local compute).',
  fast: 'minimize wall-clock latency (`T_agent`); prefer single-pass targeted edits and scoped unit checks.',
  'minimal-actions':
    'minimize total tool actions (`Turns`); batch reads/checks and verify hypotheses with the fewest probes.',
}

/** The mode that a prompt asks for; one that names none changes nothing. */
export function parseBudgetMode(text: string, current = usualBudgetMode): BudgetMode {
  const prompt = text.trim()
  return requests.find(([, pattern]) => pattern.test(prompt))?.[0] ?? current
}

export const renderBudgetObjective = (mode: BudgetMode): string =>
  `<context_delta>\n[Agent Tavik Budget Objective: ${mode}] ${aims[mode]}\n</context_delta>`
