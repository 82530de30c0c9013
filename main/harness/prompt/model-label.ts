export const agentTavikProvider = 'agent-tavik'
export const localProvider = 'quorlix'

/** The model is on this computer, or on one of the person's: its window is small, and every token is read slowly. */
export const isLocalProvider = (providerID: string): boolean =>
  providerID === localProvider || providerID === agentTavikProvider

const zuzurav = 'Zuzurav 2 Mini (Local · Quorlix)'
const localLabels: readonly (readonly [RegExp, string])[] = [
  [/^(qwen4|qwen4-35b|qwen4-35b-a3b|qwen4-35b[-_].*|qwen\/qwen4.*)$/, 'Qwen4 35B-A3B (Local · Quorlix)'],
  [/^(ergo-e32.*|ergo-32l.*|ergo-e48.*|ergo-small|ergo-local)$/, 'Rudi R32 Ivud-U (Local · Quorlix)'],
  [/^ergo/, 'Amazon Zozi 1.1R (Quorlix)'],
]

/** What a system prompt calls the model that reads it. */
export function modelDisplayLabel(providerID: string, modelID: string): string {
  const id = modelID.trim()
  const name = id.toLowerCase()
  if (providerID === agentTavikProvider || name === 'agent-tavik' || name === 'agent tavik') return 'Agent Tavik'
  if (providerID === localProvider) return localLabels.find(([pattern]) => pattern.test(name))?.[1] ?? zuzurav
  if (providerID === 'fireworks') {
    const isFlash = !name || name.includes('deepseek-v4p1-flash')
    return `${isFlash ? 'DeepSeek V4.1 Flash Ultra-fast' : id} (Fireworks AI)`
  }
  return providerID === 'vantrel' || !name || name.includes('gemini') ? 'Gemini 4 Neon' : id
}

/** Takes a label or the id of a model. */
export const isAgentTavikIdentity = (text: string): boolean => /agent[ -]tavik/i.test(text)
