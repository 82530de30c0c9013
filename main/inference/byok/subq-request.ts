/*
 * Rewrites a chat request into one that SubQ accepts: fields it would refuse are dropped by the
 * table, then the token limit, modalities, effort and messages are adjusted. The given body isn't
 * changed; a new one is returned.
 */
import { type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { stripGoogleThoughtSignatures } from '../cloud/signatures/request-signatures.ts'

export const defaultSubqModel = 'subq-savant-latest'

/** What SubQ refuses a request for. */
const refused: Readonly<Record<string, (value: unknown) => boolean>> = {
  store: () => true,
  audio: () => true,
  web_search_options: () => true,
  // Only a plain 1 may stay; 0.2 is dropped, and so is the text `1`.
  temperature: (value) => value !== 1,
  logprobs: (value) => value === true,
  // 0 asks for nothing and stays, 5 is dropped. An empty `logit_bias` stays for the same reason.
  top_logprobs: (value) => (numberOf(value) ?? 0) > 0,
  logit_bias: (value) => Object.keys(recordOf(value) ?? {}).length > 0,
  reasoning: (value) => recordOf(value)?.enabled === false || recordOf(value)?.effort === 'none',
}

/** A request as SubQ takes it. */
export function shapeSubqRequest({ modalities, max_completion_tokens, ...given }: JsonRecord): JsonRecord {
  // A field without an entry in the table gives `undefined` here and is therefore kept.
  const body = Object.fromEntries(Object.entries(given).filter(([name, value]) => !refused[name]?.(value)))
  // `['text', 'audio']` becomes `['text']`. With `['audio']` nothing is left, and the field is
  // omitted.
  const kept = listOf(modalities, textOf).filter((kind) => kind !== 'audio')
  // The older name wins if both are given: 1 and 5000 make 1.
  const max_tokens = body.max_tokens ?? numberOf(max_completion_tokens)
  const effort = textOf(body.reasoning_effort)
  return {
    ...body,
    model: textOf(body.model) ?? defaultSubqModel,
    ...(max_tokens !== undefined && { max_tokens }),
    ...(kept.length > 0 && { modalities: kept }),
    // It always thinks.
    ...(effort && { reasoning_effort: /^(none|off|disabled)$/i.test(effort.trim()) ? 'low' : effort }),
    ...(Array.isArray(body.messages) && { messages: stripGoogleThoughtSignatures(body.messages) }),
  }
}
