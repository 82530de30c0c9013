/** Texts with markers of their own in the place of secrets, since what an agent asks goes out by mail and chat. */

const marker = '[REDACTED_SECRET]'

/** Each works on what the one before has left. */
const secrets: readonly (readonly [RegExp, string])[] = [
  [/-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----[\s\S]*?-----END [A-Z0-9 ]*PRIVATE KEY-----/g, marker],
  [/\b[srp]k_(?:live|test)_[A-Za-z0-9]{12,}\b/g, marker],
  [/\bsk-(?:ant-|proj-)?[\w-]{18,}/g, marker],
  [/\bgh[pousr]_[A-Za-z0-9]{20,}\b/g, marker],
  [/\bgithub_pat_\w{24,}/g, marker],
  [/\bxox[baprs]-[A-Za-z0-9-]{16,}/g, marker],
  [/\bwhsec_[\w+/=-]{16,}/g, marker],
  [/\bAKIA[A-Z0-9]{16}\b/g, marker],
  [/\bBearer\s+[\w.~+/=-]{20,}/gi, `Bearer ${marker}`],
  [/\b(postgres(?:ql)?|mysql|mongodb(?:\+srv)?|redis):\/\/[^:\s/]*:[^@\s]+@/gi, `$1://${marker}@`],
]

export const redactDecisionText = (text: string): string =>
  secrets.reduce((left, [secret, replacement]) => left.replace(secret, replacement), text)
