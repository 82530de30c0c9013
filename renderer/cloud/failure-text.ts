import { unexplainedRefusal } from '#shared/http/unexplained-refusal.ts'
import { parseRecord, trimmedTextOf } from '#shared/json/fields.ts'
import { encodeHttpErrorString, extractErrorText } from '../base/error-text.ts'
import type { HttpJsonError, HttpMethod } from './http-json.ts'

const RECORD_BODY_LENGTH = 1200
const SHORT_BODY_LENGTH = 200

/**
 * What a failed request says. `plain`: the sentence of the answer, or the fallback. `status`: the sentence, or the fallback
 * with the status. `body`: the answer as it is. `code`: the status alone. `any`: whatever sentence can be found in the
 * answer. One that is no JSON comes from something in front of the cloud, and says nothing to people.
 */
export type FailureStyle = 'plain' | 'status' | 'body' | 'code' | 'any'

export function failureText(error: HttpJsonError, style: FailureStyle, fallback = ''): string {
  const { body = '', message, status } = error
  // The host hands on only answers that are records, else its own sentence.
  if (status === 0 || (error.body === undefined && message !== unexplainedRefusal(status))) return message
  const code = `HTTP ${status}`
  const told = parseRecord(body)
  const sentence = trimmedTextOf(told?.error) ?? trimmedTextOf(told?.message)
  switch (style) {
    case 'plain':
      return sentence ?? (fallback || code)
    case 'status':
      return sentence ?? `${fallback} (${code})`
    case 'body':
      return told ? body.slice(0, SHORT_BODY_LENGTH) : code
    case 'code':
      return code
    case 'any':
      return (told && extractErrorText(body)) || code
  }
}

/** The failure with all that is known of the request, as one text that `extractErrorText` reads. */
export function failureRecord(error: HttpJsonError, method: HttpMethod, url: string): string {
  const { body = '', status } = error
  return encodeHttpErrorString({
    ...(status > 0 && { status }),
    method,
    url,
    message: failureText(error, 'any'),
    ...(body && { rawBody: body.slice(0, RECORD_BODY_LENGTH) }),
    timestamp: new Date().toISOString(),
  })
}
