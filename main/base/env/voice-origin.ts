/** Another service that speaks the same is named by the environment. Keys go there, so the way has to be safe. */
export function voiceOrigin(): string {
  const named = process.env.VANTREL_VOICE_ORIGIN?.trim()
  if (!named) return 'https://generativelanguage.googleapis.com'
  const { hostname, origin, protocol } = new URL(named)
  if (protocol === 'https:' || ['127.0.0.1', 'localhost', '[::1]'].includes(hostname)) return origin
  throw new Error('VANTREL_VOICE_ORIGIN has to begin with https.')
}
