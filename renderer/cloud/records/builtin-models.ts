/*
 * A fixed table of models by provider, and a helper that shortens their ids. The type of the table
 * demands an entry for every `ProviderKind`, so a new kind doesn't compile until it has a list
 * here. Ids under `vantrel` carry the maker before a slash; those under the other providers don't.
 */
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import type { ProviderKind, ProviderModelInfo } from './provider-accounts.ts'

/**
 * Plan and vision are on for every model made here. Effort is on unless the call says otherwise.
 */
const model = (id: string, label: string, contextWindow: number, supportsEffort = true): ProviderModelInfo => ({
  id,
  label,
  supportsEffort,
  contextWindow,
  supportsPlan: true,
  supportsVision: true,
})

/** The models of each provider, for accounts that don't list their own. */
export const builtinModelCatalog: Readonly<Record<ProviderKind, readonly ProviderModelInfo[]>> = {
  vantrel: [
    model('agent-tavik/agent-tavik', 'Agent Tavik', 262_144),
    model('google/gemini-4-neon', 'Gemini 4 Neon', 1_000_000),
    model('google/gemini-4-carbon', 'Gemini 4 Carbon', 1_000_000),
    model('google/gemini-4-hydrogen', 'Gemini 4 Hydrogen', 1_000_000),
    model('anthropic/claude-opus-5-5', 'Claude Opus 5.5', 200_000),
    model('anthropic/claude-sonnet-5-5', 'Claude Sonnet 5.5', 200_000),
    model('openai/gpt-6.1-sol', 'GPT-6.1 Sol', 272_000),
  ],
  anthropic: [
    model('claude-opus-5-5', 'Claude Opus 5.5', 200_000),
    model('claude-sonnet-5-5', 'Claude Sonnet 5.5', 200_000),
    model('claude-haiku-5-5', 'Claude Haiku 5.5', 200_000, false),
    model('claude-fable-5-2', 'Claude Fable 5.2', 200_000),
  ],
  openai: [
    model('gpt-6.1-sol', 'GPT-6.1 Sol', 272_000),
    model('gpt-6-astra', 'GPT-6 Astra', 272_000),
    model('gpt-6-luna', 'GPT-6 Luna', 272_000),
  ],
  google: [
    model('gemini-4-neon', 'Gemini 4 Neon', 1_000_000),
    model('gemini-4-carbon', 'Gemini 4 Carbon', 1_000_000),
    model('gemini-4-hydrogen', 'Gemini 4 Hydrogen', 1_000_000),
  ],
}

/** A model's id without its provider. */
export function modelShortId(id: string): string {
  // A blank id stands for the default model. Only the part up to the first slash goes:
  // `google/gemini-4-neon` gives `gemini-4-neon`. Without a slash, `indexOf` gives -1, so the
  // slice starts at 0 and keeps everything.
  const named = id.trim() || defaultCloudModelId
  return named.slice(named.indexOf('/') + 1)
}
