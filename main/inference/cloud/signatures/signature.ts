import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'

/**
 * Gemini models seal their thoughts in a signature, which they want to have back with the next request. Only the model
 * that wrote a signature can read it, so it's kept with the name of its writer.
 */
export interface SignatureInfo {
  /** As the model wrote it. */
  readonly rawSignature: string
  /** Empty when it isn't known, as the next. */
  readonly modelId: string
  readonly thinkingLevel: string
}

/** Who has written an answer. */
export type SignatureWriter = Pick<SignatureInfo, 'modelId' | 'thinkingLevel'>

/** Of an entry of `reasoning_details` that holds a signature. */
export const THOUGHT_SIGNATURE_FORMAT = 'vertex-thought-signature-v1'

/** One name for a model, whichever of its names is given. */
export function normalizeSignatureModelId(model: unknown): string {
  const name = (textOf(model) ?? '')
    .trim()
    .toLowerCase()
    .replace(/^vantrel\//, '')
  const published = /publishers\/google\/models\/(.*)/s.exec(name)?.[1]
  return published === undefined ? name.replace(/^(models\/)?(?=gemini-)/, 'google/') : `google/${published}`
}

/** The signature and its writer as one text. */
export const encodeThoughtSignatureEnvelope = ({ rawSignature, modelId, thinkingLevel }: SignatureInfo): string =>
  modelId ? `vx_tsig_v1|${modelId}|${thinkingLevel}|${rawSignature}` : rawSignature

/** Takes a signature alone, too. */
export function decodeThoughtSignatureEnvelope(text: string): SignatureInfo {
  const [, modelId = '', thinkingLevel = '', rawSignature = text] =
    /^vx_tsig_v1\|([^|]*)\|([^|]*)\|(.*)$/s.exec(text) ?? []
  return { rawSignature, modelId: normalizeSignatureModelId(modelId), thinkingLevel }
}

/** What Google has added to a message or to a tool call. */
export const googleExtras = (of: JsonRecord): JsonRecord | undefined => recordOf(recordOf(of.extra_content)?.google)

/** The same with other additions, or without any. */
export function withGoogleExtras(of: JsonRecord, google: JsonRecord | undefined): JsonRecord {
  const { extra_content, ...rest } = of
  const { google: _, ...others } = recordOf(extra_content) ?? {}
  const extras = google ? { ...others, google } : others
  return Object.keys(extras).length > 0 ? { ...rest, extra_content: extras } : rest
}

export const signatureOf = (of: JsonRecord): SignatureInfo | undefined => {
  const google = googleExtras(of)
  return google && readSignature(google.thought_signature, google)
}

/** The last one in a message's `reasoning_details`. */
export const findReasoningDetailsSignature = (details: unknown): SignatureInfo | undefined =>
  listOf(details, recordOf)
    .filter(isSignatureDetail)
    .flatMap((detail) => readSignature(detail.data, detail) ?? [])
    .at(-1)

export const isSignatureDetail = ({ type, format }: JsonRecord): boolean =>
  type === 'reasoning.encrypted' && format === THOUGHT_SIGNATURE_FORMAT

function readSignature(text: unknown, writer: JsonRecord): SignatureInfo | undefined {
  if (typeof text !== 'string' || !text) return undefined
  const signature = decodeThoughtSignatureEnvelope(text)
  return {
    rawSignature: signature.rawSignature,
    modelId: normalizeSignatureModelId(writer.thoughtSignatureModelId) || signature.modelId,
    thinkingLevel: (textOf(writer.thoughtSignatureLevel)?.trim() || signature.thinkingLevel).toUpperCase(),
  }
}
