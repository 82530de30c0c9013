/** Begins the text of a failed call to the cloud; JSON with the details follows. */
const HTTP_ERROR_PREFIX = '__VX_ERR__:'

export interface HttpErrorRecord {
  readonly status?: number
  readonly statusText?: string
  readonly method: string
  readonly url: string
  readonly message: string
  /** At most the first 1,200 characters. */
  readonly rawBody?: string
  readonly timestamp: string
}

/** A failed call as the one text that failures are made of. */
export const encodeHttpErrorString = (error: HttpErrorRecord): string =>
  `${HTTP_ERROR_PREFIX}${JSON.stringify({ kind: 'vx_http_error', ...error })}`

/** What a person should read of an error: the sentence inside the JSON that servers send, or the text as it is. */
export function extractErrorText(text: string): string {
  const trimmed = text.trim()
  const told = trimmed.startsWith(HTTP_ERROR_PREFIX) ? trimmed.slice(HTTP_ERROR_PREFIX.length) : trimmed
  return sentenceIn(told) ?? titleOfPage(told) ?? told
}

/** Servers in between answer with a page of their own. */
const titleOfPage = (html: string) =>
  /^<(?:!doctype|html)\b/i.test(html) ? /<title>\s*([^<]+?)\s*<\/title>/i.exec(html)?.[1] : undefined

const sentenceFields = ['error', 'message', 'detail', 'reason']

function sentenceIn(json: string): string | undefined {
  if (!json.startsWith('{')) return undefined
  try {
    const body: Record<string, unknown> = JSON.parse(json)
    return sentenceFields.map((name) => sentence(body[name]) ?? sentence(messageOf(body[name]))).find(Boolean)
  } catch {
    return undefined
  }
}

const sentence = (value: unknown) => (typeof value === 'string' ? value.trim() || undefined : undefined)
const messageOf = (value: unknown) => (value as { message?: unknown } | null | undefined)?.message
