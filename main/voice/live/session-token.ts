import { Data } from 'effect'
import { VOICE_API_VERSION } from '#shared/ipc/calls/voice.ts'
import { parseRecord, trimmedTextOf } from '#shared/json/fields.ts'

const expireMinutes = 30
/** Within which a conversation has to begin. */
const newSessionExpireMinutes = 2
const longestErrorText = 300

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
  const now = Date.now()
  const expireTime = isoAfter(now, expireMinutes)
  const body = JSON.stringify({
    uses: 1,
    expireTime,
    newSessionExpireTime: isoAfter(now, newSessionExpireMinutes),
  })
  const headers = { 'x-goog-api-key': apiKey, 'content-type': 'application/json' }
  try {
    const signal = AbortSignal.timeout(timeoutMs)
    const response = await fetch(`${origin}/${VOICE_API_VERSION}/auth_tokens`, {
      method: 'POST',
      headers,
      body,
      signal,
      redirect: 'error', // the key is for this address alone
    })
    const answer = await response.text()
    if (!response.ok) {
      const reason = answer.slice(0, longestErrorText)
      const status = `Failed to mint Gemini Live ephemeral token (HTTP ${response.status})`
      throw new VoiceError({ code: 'token_mint_failed', message: reason ? `${status}: ${reason}` : status })
    }
    const name = trimmedTextOf(parseRecord(answer)?.name)
    if (name) return { name, expireTime }
    throw new VoiceError({
      code: 'token_mint_failed',
      message: 'Gemini auth_tokens response omitted token name.',
    })
  } catch (cause) {
    if (!(cause instanceof Error && cause.name === 'TimeoutError')) throw cause
    const message = `Minting Gemini Live ephemeral token timed out after ${timeoutMs}ms.`
    throw new VoiceError({ code: 'request_timeout', message, cause })
  }
}

const isoAfter = (now: number, minutes: number) => new Date(now + minutes * 60_000).toISOString()
