/*
 * Rewrites the answers of a model on their way to the client, so that each thought signature
 * carries the model and thinking level that produced it. Event streams are handled line by line
 * and JSON answers as a whole, and both end up in the same rewriting of one payload. There the
 * tool calls are marked first, then thoughts are moved out of the content, and last the message's
 * own signature is noted. Text that can't hold thoughts goes through without being parsed.
 */
import { type JsonRecord, listOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { filterText, isEventStream, isJson, type TextFilter } from '../../../local-servers/protocol/response-body.ts'
import {
  encodeThoughtSignatureEnvelope,
  googleExtras,
  isSignatureDetail,
  type SignatureInfo,
  type SignatureWriter,
  signatureOf,
  THOUGHT_SIGNATURE_FORMAT,
  withGoogleExtras,
} from './signature.ts'

/** Notes with every signature of an answer who has written it, and tells thoughts from what is said. */
export function markThoughtSignatures(answer: Response, writer: SignatureWriter): Response {
  if (isEventStream(answer)) return filterText(answer, lineFilter(writer))
  return isJson(answer) ? filterText(answer, completionFilter(writer)) : answer
}

/** Works on whole lines. */
function lineFilter(writer: SignatureWriter): TextFilter {
  // The unfinished line so far. Pieces may break anywhere: after 'data: {"a' nothing is given out,
  // and when '":1}\ndata:' follows, the first line goes out whole and 'data:' waits here.
  let begun = ''
  return {
    take(text) {
      const end = text.lastIndexOf('\n') + 1
      const lines = end > 0 ? begun + text.slice(0, end) : ''
      begun = end > 0 ? text.slice(end) : begun + text
      return markLines(lines, writer)
    },
    // The last line may come without a line break and would be lost without this.
    end: () => markLines(begun, writer),
  }
}

/**
 * The pattern stops before a carriage return or line feed, so line endings stay as they were.
 */
const markLines = (lines: string, writer: SignatureWriter) =>
  mayHoldThoughts(lines) ? lines.replace(/^data:([^\r\n]*)/gm, (line, data) => markLine(line, data, writer)) : lines

function markLine(line: string, data: string, writer: SignatureWriter): string {
  const marked = rewriteThoughtSignaturePayload(data, writer)
  // An untouched payload keeps its line to the letter, including the space after the colon.
  return marked === data ? line : `data: ${marked}`
}

function completionFilter(writer: SignatureWriter): TextFilter {
  let body = ''
  return {
    // Half a JSON text can't be parsed, so nothing is given out until the answer has ended.
    take(text) {
      body += text
      return ''
    },
    end: () => rewriteThoughtSignaturePayload(body, writer),
  }
}

/** Most of an answer has nothing to do with this, and isn't parsed. */
const mayHoldThoughts = (text: string) => text.includes('"thought')

/** Takes a completion, or a chunk of one. */
export function rewriteThoughtSignaturePayload(text: string, writer: SignatureWriter): string {
  const payload = mayHoldThoughts(text) ? parseRecord(text) : undefined
  if (!payload || !Array.isArray(payload.choices)) return text
  const choices = listOf(payload.choices, recordOf).map(({ delta, message, ...choice }) => ({
    ...choice,
    ...(recordOf(delta) && { delta: markMessage(recordOf(delta)!, writer) }),
    ...(recordOf(message) && { message: markMessage(recordOf(message)!, writer) }),
  }))
  return JSON.stringify({ ...payload, choices })
}

function markMessage(message: JsonRecord, writer: SignatureWriter): JsonRecord {
  const calls = Array.isArray(message.tool_calls) ? listOf(message.tool_calls, recordOf) : undefined
  const marked = separateThoughts({
    ...message,
    ...(calls && { tool_calls: calls.map((call) => markCall(call, writer)) }),
  })
  // Read after the thoughts have been separated, which leaves the other Google fields, the
  // signature among them, in place.
  const signature = signatureOf(marked)
  if (!signature) return marked
  const signed = signedBy(signature, writer)
  const details = listOf(marked.reasoning_details, recordOf)
  // Keeps a signature that already stands in the details from being added twice. With tool calls
  // no detail is added at all.
  const isKnown = details.some((detail) => isSignatureDetail(detail) && detail.data === signed.rawSignature)
  return {
    ...withGoogleExtras(marked, {
      ...googleExtras(marked),
      thought_signature: signed.rawSignature,
      ...writerFields(signed),
    }),
    ...(!calls?.length && !isKnown && { reasoning_details: [...details, signatureDetail(signed)] }),
  }
}

/** Google writes thoughts where others write the answer. */
function separateThoughts(message: JsonRecord): JsonRecord {
  // Takes the flag out of the Google fields. If nothing else was in them, they are removed
  // altogether instead of staying behind empty.
  const { thought, ...google } = googleExtras(message) ?? {}
  if (thought === undefined) return message
  const { content, ...rest } = withGoogleExtras(message, Object.keys(google).length > 0 ? google : undefined)
  const text = textOf(content)
  // Only a flag that is exactly true, with content that is text, makes it a thought. Otherwise the
  // content is put back and just the flag is gone.
  if (thought !== true || text === undefined) return { ...rest, ...(content !== undefined && { content }) }
  // The text is added behind reasoning that is already there, and the content field is left out,
  // so a thought never shows up as part of the answer.
  return text ? { ...rest, reasoning_content: (textOf(rest.reasoning_content) ?? '') + text } : rest
}

function markCall(call: JsonRecord, writer: SignatureWriter): JsonRecord {
  const signature = signatureOf(call)
  if (!signature) return call
  const signed = signedBy(signature, writer)
  // A call gets its signature in an envelope made together with the writer, while a message
  // carries the raw one. The other Google fields of the call are kept.
  const google = { ...googleExtras(call), thought_signature: encodeThoughtSignatureEnvelope(signed) }
  return withGoogleExtras(call, { ...google, ...writerFields(signed) })
}

/**
 * What is known about the writer goes before what the signature says of itself. An empty model or
 * level falls back to the signature's own.
 */
const signedBy = (signature: SignatureInfo, { modelId, thinkingLevel }: SignatureWriter): SignatureInfo => ({
  rawSignature: signature.rawSignature,
  modelId: modelId || signature.modelId,
  thinkingLevel: thinkingLevel || signature.thinkingLevel,
})

/**
 * A second place for the signature of a message: carryOverThoughtSignatures looks into the
 * reasoning details when the message itself has none.
 */
const signatureDetail = (signature: SignatureInfo) => ({
  type: 'reasoning.encrypted',
  format: THOUGHT_SIGNATURE_FORMAT,
  data: signature.rawSignature,
  ...writerFields(signature),
})

/**
 * An unknown model or level leaves its field out instead of writing an empty one.
 */
const writerFields = ({ modelId, thinkingLevel }: SignatureWriter) => ({
  ...(modelId && { thoughtSignatureModelId: modelId }),
  ...(thinkingLevel && { thoughtSignatureLevel: thinkingLevel }),
})
