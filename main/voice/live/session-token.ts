/*
 * Trades the API key for a single-use token with one POST that has a time limit. A request that
 * breaks off, or an answer without a token name, ends in a `VoiceError` whose message can be shown
 * to the person.
 */
import { Data } from 'effect'
import { VOICE_API_VERSION } from '#shared/ipc/calls/voice.ts'
import { parseRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'

const expireMinutes = 30
/** Within which a conversation has to begin. */
const newSessionExpireMinutes = 2

const unreachable = "The voice service can't be reached. Is this computer online?"

class VoiceError extends Data.TaggedError('VoiceError')<{
  code: 'token_mint_failed' | 'request_timeout'
  message: string
  cause?: unknown
}> {}

export interface TokenRequest {
  readonly apiKey: string
  readonly origin: string
  readonly timeoutMs?: number
}

/** Makes a token that is good for one conversation, so that no page ever sees the key. */
export async function createGeminiEphemeralToken({ apiKey, origin, timeoutMs = 10_000 }: TokenRequest) {
  // One reading of the clock serves both limits: for a request at 12:00 the conversation has to
  // begin by 12:02, and the token ends at 12:30.
  const now = Date.now()
  const expireTime = isoAfter(now, expireMinutes)
  const body = JSON.stringify({
    uses: 1,
    expireTime,
    newSessionExpireTime: isoAfter(now, newSessionExpireMinutes),
  })
  const headers = { 'x-goog-api-key': apiKey, 'content-type': 'application/json' }
  const request = fetch(`${origin}/${VOICE_API_VERSION}/auth_tokens`, {
    method: 'POST',
    headers,
    body,
    signal: AbortSignal.timeout(timeoutMs),
    redirect: 'error', // the key is for this address alone
  })
  // The body is read within the same chain, so a timeout while the text is still arriving is
  // handled like a failed connection.
  const { status, text } = await request
    .then(async (response) => ({ status: response.status, text: await response.text() }))
    .catch((cause) => {
      const code = cause.name === 'TimeoutError' ? 'request_timeout' : 'token_mint_failed'
      throw new VoiceError({ code, message: unreachable, cause })
    })
  const answer = parseRecord(text)
  const name = trimmedTextOf(answer?.name)
  // The name decides, not the HTTP status, which is used only in the message when the service
  // gives no reason.
  if (name) return { name, expireTime }
  const reason = trimmedTextOf(recordOf(answer?.error)?.message)
  const message = reason ?? `The voice service gave no token (HTTP ${status}).`
  throw new VoiceError({ code: 'token_mint_failed', message })
}

const isoAfter = (now: number, minutes: number) => new Date(now + minutes * 60_000).toISOString()
