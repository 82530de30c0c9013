/** Keeps out of transcripts, searches and memories what must not be kept there: keys, and media written as text. */

interface SecretPattern {
  readonly label: string
  readonly pattern: RegExp
}

const privateKeyHeader = '-----BEGIN (?:[A-Z0-9]+ )*PRIVATE KEY-----'

/** The order counts: the first that fits names a secret. */
const secretPatterns: readonly SecretPattern[] = [
  { label: 'OpenAI/API key', pattern: /\bsk-(?:(?:live|test|proj|ant)-)?[\w-]{16,}\b/ },
  { label: 'Stripe/secret key', pattern: /\bsk_(?:live|test)_[A-Za-z0-9]{16,}\b/ },
  { label: 'AWS access key', pattern: /\bAKIA[A-Z0-9]{16}\b/ },
  { label: 'GitHub token', pattern: /\bgh[pous]_[A-Za-z0-9]{20,}\b/ },
  { label: 'GitHub fine-grained token', pattern: /\bgithub_pat_\w{20,}\b/ },
  { label: 'Slack token', pattern: /\bxox[bpaors]-[A-Za-z0-9-]{12,}\b/ },
  { label: 'Nostr private key', pattern: /\bnsec1[02-9ac-hj-np-z]{20,}\b/ },
  { label: 'Vantrel access/agent token', pattern: /\bvx_(?:at|agent|rt|sk)_[\w.-]{12,}\b/ },
  { label: 'Bearer token', pattern: /\bBearer\s+[\w.~+/-]{16,}=*/i },
  { label: 'PEM private key', pattern: new RegExp(privateKeyHeader) },
]

/** What kind of secret a text holds; undefined when it holds none that we know. */
export function detectSecretLabel(text: string): string | undefined {
  return secretPatterns.find(({ pattern }) => pattern.test(text))?.label
}

const mediaUrl =
  /data:(?:image|audio|video|application\/octet-stream|application\/pdf)[^"'\s)]{0,200};base64,[A-Za-z0-9+/=\s]{32,}/gi
/** Also a key whose end was cut off, as far as its lines go; in JSON a line ends with "\n". */
const privateKeyBlock = new RegExp(
  String.raw`${privateKeyHeader}(?:[\s\S]*?${privateKeyHeader.replace('BEGIN', 'END')}|(?:(?:\s|\\[nr])*[A-Za-z0-9+/=]{16,})*)`,
  'g',
)
const secrets = secretPatterns.map(({ label, pattern }) =>
  label === 'PEM private key' ? privateKeyBlock : new RegExp(pattern, `${pattern.flags}g`),
)
const base64Run = /(?<![\w+/])[A-Za-z0-9+/]{180,}={0,2}(?!\w)/g
/** Without all three it may be a long word, a path or a checksum. */
const base64Signs = [/[A-Z]/, /[a-z]/, /[0-9+/=]/]

/** The text without media, secrets and long runs of base64. */
export function sanitizeTranscriptText(text: string): string {
  const withoutMedia = text.replace(mediaUrl, '[omitted-base64-media]')
  return secrets
    .reduce((left, pattern) => left.replace(pattern, '[REDACTED_SECRET]'), withoutMedia)
    .replace(base64Run, (run) => (base64Signs.every((sign) => sign.test(run)) ? '[omitted-base64-blob]' : run))
}
