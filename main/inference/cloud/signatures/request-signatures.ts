import { type JsonRecord, listOf, recordOf } from '#shared/json/fields.ts'
import {
  findReasoningDetailsSignature,
  isSignatureDetail,
  normalizeSignatureModelId,
  type SignatureInfo,
  signatureOf,
  withGoogleExtras,
} from './signature.ts'

/**
 * Leaves the signatures in a request that its model has written, as it has written them. Where the model called tools,
 * they stand with the calls. Of the thoughts themselves nothing goes back.
 */
export function carryOverThoughtSignatures(messages: readonly unknown[], targetModelId: unknown): readonly unknown[] {
  const target = normalizeSignatureModelId(targetModelId)
  return changeAnswers(messages, (answer) => {
    const { reasoning_content, reasoning, reasoning_text, reasoning_details, reasoning_opaque, ...message } = answer
    const signature = signatureOf(message) ?? findReasoningDetailsSignature(reasoning_details)
    const calls = listOf(message.tool_calls, recordOf)
    if (calls.length === 0) return signature ? withSignature(message, signature, target) : message
    return {
      ...withGoogleExtras(message, undefined),
      tool_calls: calls.map((call) => {
        const own = signatureOf(call)
        return own ? withSignature(call, { ...own, modelId: own.modelId || signature?.modelId || '' }, target) : call
      }),
    }
  })
}

/** A signature whose writer nobody knows is given a try. */
function withSignature(of: JsonRecord, { rawSignature, modelId }: SignatureInfo, target: string): JsonRecord {
  const isForeign = modelId !== '' && target !== '' && modelId !== target
  return withGoogleExtras(of, isForeign ? undefined : { thought_signature: rawSignature })
}

/** For providers that have nothing to do with Google. */
export const stripGoogleThoughtSignatures = (messages: readonly unknown[]): readonly unknown[] =>
  changeAnswers(messages, ({ reasoning_details, tool_calls, ...message }) => {
    const details = listOf(reasoning_details, recordOf).filter((detail) => !isSignatureDetail(detail))
    return {
      ...withGoogleExtras(message, undefined),
      ...(details.length > 0 && { reasoning_details: details }),
      ...(Array.isArray(tool_calls) && {
        tool_calls: listOf(tool_calls, recordOf).map((call) => withGoogleExtras(call, undefined)),
      }),
    }
  })

const changeAnswers = (messages: readonly unknown[], change: (answer: JsonRecord) => JsonRecord) =>
  messages.map((entry) => {
    const message = recordOf(entry)
    return message?.role === 'assistant' ? change(message) : entry
  })
