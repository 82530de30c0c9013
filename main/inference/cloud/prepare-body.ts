/*
 * Turns a chat request into the bytes that go to an endpoint. The address decides which
 * preparation the messages get, the tools are sorted and put back, and the JSON text of the result
 * is compressed if that is allowed. A request refused for its media can be rewritten from its
 * text, without going through the preparation again.
 */
import { type JsonRecord, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { type CompressedBody, compressRequestBody, plainBody } from './compress-body.ts'
import { sanitizeInlineMediaInMessages, stripInlineMedia } from './media/sanitize-media.ts'
import { carryOverThoughtSignatures } from './signatures/request-signatures.ts'
import { isVertexEndpoint, prepareVertexChatRequest } from './vertex-request.ts'

export async function writeBody(body: JsonRecord, url: string, mayCompress: boolean): Promise<CompressedBody> {
  const text = JSON.stringify(prepareBody(body, url))
  return mayCompress ? compressRequestBody(text) : plainBody(text)
}

/** A request as an endpoint wants it. Tools always stand in the same order: only then does it know a prompt again. */
export function prepareBody({ tools, ...body }: JsonRecord, url: string): JsonRecord {
  // The tools have been taken out before this, so neither preparation gets to see them.
  const prompt = isVertexEndpoint(url) ? prepareVertexChatRequest(body) : prepareChatRequest(body)
  if (!Array.isArray(tools)) return prompt
  // Sorts a copy, so the caller's list keeps its order. Tools without a name count as '' and come
  // first, in the order they had.
  return { ...prompt, tools: tools.toSorted((a, b) => toolName(a).localeCompare(toolName(b))) }
}

/**
 * The model of the request is passed along because signatures known to come from another model are
 * dropped.
 */
const prepareChatRequest = (body: JsonRecord): JsonRecord =>
  Array.isArray(body.messages)
    ? { ...body, messages: sanitizeInlineMediaInMessages(carryOverThoughtSignatures(body.messages, body.model)) }
    : body

function toolName(tool: unknown): string {
  const record = recordOf(tool)
  return textOf(recordOf(record?.function)?.name) ?? textOf(record?.name) ?? ''
}

/** The same request with texts in the place of its media. */
export function withoutMedia(bodyText: string): string {
  // A text without a list of messages comes back unchanged.
  const body = parseRecord(bodyText)
  if (!Array.isArray(body?.messages)) return bodyText
  const reason = 'upstream model could not decode inline attachment (malformed or corrupted file)'
  return JSON.stringify({ ...body, messages: stripInlineMedia(body.messages, reason) })
}
