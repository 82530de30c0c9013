import { type JsonRecord, parseRecord } from '#shared/json/fields.ts'
import { parseSecureOAuthUrl } from '../secure-url.ts'

export interface OAuthAnswer {
  readonly ok: boolean
  readonly status: number
  /** Undefined when the answer is no JSON object. */
  readonly body?: JsonRecord
  readonly headers: Headers
}

const largestAnswer = 256 * 1024

export class AnswerTooLarge extends Error {}

/** Asks a server that signs people in. It is never followed elsewhere: what is sent are secrets. */
export async function askOAuthServer(url: string, init: RequestInit, withinMs: number): Promise<OAuthAnswer> {
  const signal = AbortSignal.timeout(withinMs)
  return readAnswer(await fetch(url, { ...init, redirect: 'manual', signal }))
}

/** What a server publishes about itself. Undefined for an address that isn't safe, wherever the server led to it. */
export async function fetchOAuthMetadataJson(address: string): Promise<JsonRecord | undefined> {
  if (!parseSecureOAuthUrl(address)) return undefined
  try {
    const signal = AbortSignal.timeout(10_000)
    const answer = await fetch(address, { headers: { accept: 'application/json' }, signal })
    if (!answer.ok || !parseSecureOAuthUrl(answer.url)) {
      await answer.body?.cancel()
      return undefined
    }
    return (await readAnswer(answer)).body
  } catch {
    return undefined
  }
}

async function readAnswer(answer: Response): Promise<OAuthAnswer> {
  const { headers, ok, status } = answer
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of answer.body ?? []) {
    size += chunk.length
    if (size > largestAnswer) throw new AnswerTooLarge('The answer is too large.')
    chunks.push(chunk)
  }
  return { ok, status, headers, body: parseRecord(Buffer.concat(chunks).toString()) }
}
