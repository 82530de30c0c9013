/*
 * Recognizes Google's endpoint by its host and rewrites a chat request for it. The effort becomes
 * a thinking config inside the google field, while messages first have their signatures carried
 * over for the model and then their media sanitized.
 */
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { sanitizeInlineMediaInMessages } from './media/sanitize-media.ts'
import { carryOverThoughtSignatures } from './signatures/request-signatures.ts'

/** Whether an address is Google's own interface to its models. */
export function isVertexEndpoint(url: string): boolean {
  // A region may stand before the name, as in us-east1-aiplatform, but nothing may follow it. An
  // address that can't be parsed gives an empty host, which doesn't match.
  return /(^|[.-])aiplatform\.googleapis\.com$/.test(URL.parse(url)?.hostname ?? '')
}

const levels: Readonly<Record<string, string>> = {
  minimal: 'LOW',
  low: 'LOW',
  medium: 'MEDIUM',
  high: 'HIGH',
  xhigh: 'HIGH',
  max: 'HIGH',
}

/** What Google calls a reasoning effort. */
export const mapReasoningEffortToThinkingLevel = (effort: unknown): string | undefined => levels[plain(effort)]

/** A request in the words of that interface. */
export function prepareVertexChatRequest({ reasoning_effort, ...body }: JsonRecord): JsonRecord {
  const google = recordOf(body.google)
  const thinking = recordOf(google?.thinking_config)
  // Either switch is enough: include_thoughts set to false wins even over an effort of high.
  const isOff = plain(reasoning_effort) === 'none' || thinking?.include_thoughts === false
  const given = textOf(thinking?.thinking_level)?.trim().toUpperCase()
  // A known effort goes before a given level. An unknown one maps to undefined, so the given level
  // counts, and MEDIUM where that is missing or blank.
  const thinking_level = mapReasoningEffortToThinkingLevel(reasoning_effort) ?? (given || 'MEDIUM')
  const thinking_config = { ...thinking, include_thoughts: !isOff, ...(!isOff && { thinking_level }) }
  return {
    ...body,
    google: { ...google, thinking_config },
    ...(Array.isArray(body.messages) && {
      messages: sanitizeInlineMediaInMessages(carryOverThoughtSignatures(body.messages, body.model), {
        normalizePdfFilePartsForVertex: true,
      }),
    }),
    ...(body.stream === true && { stream_options: { ...recordOf(body.stream_options), include_usage: true } }),
  }
}

const plain = (effort: unknown) => textOf(effort)?.trim().toLowerCase() ?? ''
