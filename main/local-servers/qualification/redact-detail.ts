/** Secrets and places of this computer, and what stands there instead. The order matters. */
const rules: readonly (readonly [RegExp, string])[] = [
  [/\bBearer\s+[\w.~+/=-]+/gi, 'Bearer [REDACTED]'],
  [/\bhf_[A-Za-z0-9]{6,}\b/g, '[REDACTED_TOKEN]'],
  [/\bsk-[\w-]{8,}\b/g, '[REDACTED_KEY]'],
  [/\b(token|api_key|apikey|secret|password|authorization)=[^\s&"']+/gi, '$1=[REDACTED]'],
  [/\b[a-z]:\\[^\s"':<>|]+/gi, '<path>'],
  [/\/(Users|home|private|var|tmp|opt|Volumes|etc|root)\/[^\s"':<>|]+/g, '<path>'],
  [/(^|[\s("'])(?:\/[\w.-]+){3,}/g, '$1<path>'],
]

/** One line that can be stored and shown. */
export function redactQualificationDetail(text: string, longest = 240): string {
  const clean = rules
    .reduce((told, [secret, instead]) => told.replace(secret, instead), text)
    .replace(/\s+/g, ' ')
    .trim()
  return clean.length > longest ? `${clean.slice(0, Math.max(16, longest - 1))}…` : clean
}
