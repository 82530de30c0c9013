import { LIVE_VOICE_ORIGIN } from '#shared/contracts/voice.ts'

/** Another service that speaks the same is named by the environment. */
export const voiceOrigin = (): string => safeOrigin('VANTREL_VOICE_ORIGIN') ?? LIVE_VOICE_ORIGIN

/** A gateway to live models, if the environment names one. It's meant by tokens that begin with this prefix. */
export function voiceGateway(): { readonly origin: string; readonly tokenPrefix: string } | null {
  const origin = safeOrigin('VANTREL_VOICE_GATEWAY_ORIGIN')
  const tokenPrefix = process.env.VANTREL_VOICE_GATEWAY_TOKEN_PREFIX?.trim()
  return origin && tokenPrefix ? { origin, tokenPrefix } : null
}

/** Keys go there, so the way has to be safe. */
function safeOrigin(name: string): string | null {
  const named = process.env[name]?.trim()
  if (!named) return null
  const { hostname, origin, protocol } = new URL(named)
  if (protocol === 'https:' || ['127.0.0.1', 'localhost', '[::1]'].includes(hostname)) return origin
  throw new Error(`${name} has to begin with https.`)
}
