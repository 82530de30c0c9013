const privateKeyBegin = '-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----'

/** In this order: a later one must not take the rest of what an earlier one has covered. `$1` is what stays. */
const secrets: readonly (readonly [pattern: RegExp, cover: string])[] = [
  [
    new RegExp(String.raw`${privateKeyBegin}[\s\S]*?${privateKeyBegin.replace('BEGIN', 'END')}`, 'g'),
    '[REDACTED_PRIVATE_KEY]',
  ],
  [new RegExp(`${privateKeyBegin}.*`, 'g'), '[REDACTED_PRIVATE_KEY]'],
  [
    /\b((?:x-goog-api-key|x-api-key|x-vx-[a-z0-9-]+)[ \t]*[:=][ \t]*["']?)[^\s"',;{}]{6,}/gi,
    '$1[REDACTED_HEADER_SECRET]',
  ],
  [
    /\b((?:VX_[A-Z0-9_]*(?:SECRET|TOKEN|KEY)|CONVEX_DEPLOY_KEY)[ \t]*=[ \t]*["']?)[^\s"'`,;{}]{4,}/g,
    '$1[REDACTED_ENV_SECRET]',
  ],
  [/\b(Bearer\s+)[\w.~+/=-]{12,}/gi, '$1[REDACTED_TOKEN]'],
  [/\b(?:gh[pousr]_[A-Za-z0-9]{16,}|github_pat_\w{20,})\b/g, '[REDACTED_GITHUB_TOKEN]'],
  [/\bAIza[\w-]{20,}(?![\w-])/g, '[REDACTED_GOOGLE_KEY]'],
  [/\bsk-(?:(?:proj|ant|live|test|svcacct)-)?[\w-]{16,}(?![\w-])/g, '[REDACTED_SECRET]'],
  [/\bAKIA[A-Z0-9]{16}\b/g, '[REDACTED_AWS_KEY]'],
  [/\bxox[baprs]-[A-Za-z0-9-]{16,}(?![\w-])/g, '[REDACTED_SLACK_TOKEN]'],
  [/\beyJ[\w-]{7,}\.[\w-]{10,}\.[\w-]{10,}(?![\w-])/g, '[REDACTED_JWT]'],
]

/** What other agents have written down, without keys and tokens. */
export const redactChatSecrets = (text: string): string =>
  secrets.reduce((left, [pattern, cover]) => left.replace(pattern, cover), text)
