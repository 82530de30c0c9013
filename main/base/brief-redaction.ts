const marker = '[REDACTED_SECRET]'

const secrets = [
  /-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----[\s\S]*?-----END [A-Z0-9 ]*PRIVATE KEY-----/g,
  /\bsk-[\w-]{16,}\b/g,
  /\bgh[pousr]_[A-Za-z0-9]{20,}\b/g,
  /\bgithub_pat_\w{24,}\b/g,
  /\bvx_(?:at|rt|lbp|key)_[\w-]{12,}\b/g,
  /\bAIza[\w-]{30,}\b/g,
  /\bnsec1[a-z0-9]{32,}\b/g,
  /\bAKIA[A-Z0-9]{16}\b/g,
  /\bBearer\s+[\w.~+/-]{20,}=*/gi,
]

/** For texts that leave the agent for another one. The count lets the caller refuse or report what needed it. */
export function redactBriefSecrets(brief: string): { readonly text: string; readonly redactedCount: number } {
  let redactedCount = 0
  const text = secrets.reduce(
    (left, secret) =>
      left.replace(secret, () => {
        redactedCount++
        return marker
      }),
    brief,
  )
  return { text, redactedCount }
}
