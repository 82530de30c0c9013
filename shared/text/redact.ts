import { type JsonRecord, recordOf } from '../json/fields.ts'

/**
 * Takes secrets out of texts. `redactSecrets` is broad and keeps the names that stood before them: for logs, messages
 * and exports. `redactTokens` is narrow and leaves ordinary text alone: for what a model or a card shows.
 */

const REDACTED = '[REDACTED]'

const token = String.raw`[\w.~+/=-]`
/** A quote as it may stand before a value, also within a JSON text that is itself quoted. */
const openingQuote = String.raw`(?:'|\\*")?`
const headerValue = String.raw`[^\r\n",}'\\]+`
/** After "=": to the closing quote, or to the next blank, "&" or ";". */
const assignedValue = String.raw`(?:('|\\*")[^"'\r\n\\]+|[^\s&"';\\]+)`

/** Whoever speaks of the bearer token or the `--token` option hasn't told it. */
const notOnlyNamed = String.raw`(?!(?:tokens?|auth(?:entication)?|options?|flags?|arguments?)(?![\w~+/=-]|\.\w))`

const secretHeaders = 'x-api-key|x-goog-api-key|(?<![a-z0-9-])x-vx-[a-z0-9-]+|(?:access|auth|private|security)-token'

/** How names of variables, options and fields end whose values are secrets. */
const secretEnding = '(?:token|secret|passw(?:or)?d|cookie|(?:api|access|private|secret)[_-]?key)'
const secretFields = String.raw`(?:[\w-]{0,60}?${secretEnding}|authorization)`

/** What the known kinds of keys begin with. */
const tokenForms = [
  'sk-(?:(?:live|proj|ant|or|test|svcacct)-|[a-z0-9])',
  'sk_(?:live|test)_',
  String.raw`AIza[\w-]{10,}`,
  'github_pat_',
  'gh[pousr]_',
  'xox[baprs]-',
  'nsec1',
  'fw_',
  'hf_',
  'tvly-',
  'glpat-',
  'gsk_',
  'whsec_',
  String.raw`ya29\.`,
  'vxt1_',
  'vx_(?:at|rt|lbp|key|agent|sk|mcp)_',
].join('|')

/** The order counts: a header's value goes as a whole before the token in it is looked at. */
const replacements: readonly (readonly [RegExp, string])[] = [
  [/-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z0-9 ]*PRIVATE KEY-----|$)/gi, '[REDACTED_PEM_KEY]'],
  [new RegExp(String.raw`((?:authorization|cookie)[ \t]*:[ \t]*${openingQuote})${headerValue}`, 'gi'), `$1${REDACTED}`],
  [new RegExp(String.raw`((?:${secretHeaders})[ \t]*:[ \t]*${openingQuote})[^\s",}'\\]+`, 'gi'), `$1${REDACTED}`],
  // After an option of a command line.
  [
    new RegExp(String.raw`((?<![\w-])--[\w-]{0,60}?${secretEnding}[ =]+)${notOnlyNamed}${assignedValue}`, 'gi'),
    `$1$2${REDACTED}`,
  ],
  // In addresses: a key among the parameters, and the password before the host.
  [new RegExp(`([?&]key=)${assignedValue}`, 'gi'), `$1$2${REDACTED}`],
  [/(:\/\/[^\s/@:]*:)[^\s/"]+(?=@)/g, `$1${REDACTED}`],
  [new RegExp(String.raw`(\bbearer\s+)${notOnlyNamed}${token}{4,}`, 'gi'), `$1${REDACTED}`],
  [new RegExp(String.raw`(?<!\w)(?:AKIA[A-Z0-9]{16}${token}*|(?:${tokenForms})${token}{6,})`, 'gi'), REDACTED],
  // Its first part ends where another begins, else a text of many beginnings is read thousands of times. A search
  // without a limit would run out of stack.
  [/(?<!\w)eyJ(?:(?!-eyJ)[\w-]){4,8000}\.[\w-]{4,}\.[\w-]{4,}/g, REDACTED],
  [new RegExp(String.raw`(${secretEnding}[ \t]*=[ \t]*)${assignedValue}`, 'gi'), `$1$2${REDACTED}`],
  // A field of JSON that is quoted within JSON, then one of plain JSON. A text that was cut may lack the last quote.
  [new RegExp(String.raw`(\\"${secretFields}\\"\s*:\s*\\")(?:[^"\\]|\\\\(?:\\["\\]|[^"\\]))*`, 'gi'), `$1${REDACTED}`],
  [new RegExp(String.raw`("${secretFields}"\s*:\s*")(?:[^"\\]|\\[\s\S])*`, 'gi'), `$1${REDACTED}`],
]

/** Hides the values of secret headers, parameters, variables and fields, and keys wherever they stand. */
export function redactSecrets(text: string): string {
  return replacements.reduce((redacted, [pattern, result]) => redacted.replace(pattern, result), text)
}

/** One line for the person, of at most `maxLength` characters, without secrets. */
export function sanitizeNoticeText(text: string, maxLength: number): string {
  return redactSecrets(text.replace(/[\r\n\0]+/g, ' ').trim()).slice(0, maxLength)
}

const tokenPatterns = [
  /\bBearer\s+[\w.~+/=-]{12,}/gi,
  /\bsk-(?:(?:proj|live|test)-)?[\w-]{16,}/g,
  /\bgh[pousr]_[A-Za-z0-9]{20,}/g,
  /\bxox[baprs]-[A-Za-z0-9-]{16,}/g,
  /\bya29\.[\w.-]{20,}/g,
  /\bAIza[\w-]{30,}/g,
  /\beyJ(?:(?!-eyJ)[\w-]){10,8000}\.eyJ[\w-]{10,}\.[\w-]{10,}/g,
]
const tokenParameter = /([?&](?:access_token|refresh_token|client_secret|code_verifier|api_key|token|secret)=)[^&\s]+/gi

/** Hides bearer tokens and keys of known kinds. */
export function redactTokens(text: string): string {
  const redacted = tokenPatterns.reduce((left, pattern) => left.replace(pattern, REDACTED), text)
  return redacted.replace(tokenParameter, `$1${REDACTED}`)
}

/** A copy of decoded JSON without its secret fields, and with `redactTokens` on every text. */
export function redactPayload(value: unknown): unknown {
  if (typeof value === 'string') return redactTokens(value)
  if (Array.isArray(value)) return value.map((entry) => redactPayload(entry))
  const record = recordOf(value)
  return record ? redactRecord(record) : value
}

function redactRecord(record: JsonRecord): JsonRecord {
  const kept = Object.entries(record).filter(([name]) => !isSecretFieldName(name))
  return Object.fromEntries(kept.map(([name, value]) => [name, redactPayload(value)]))
}

const secretWords = [
  'secret',
  'token',
  'password',
  'passwd',
  'apikey',
  'api_key',
  'private_key',
  'client_secret',
  'access_token',
  'refresh_token',
  'id_token',
  'code_verifier',
  'authorization',
  'cookie',
  'credential',
  'mnemonic',
  'seed',
  'bearer',
].join('|')
const secretSegment = new RegExp(`(?:^|[_-])(?:${secretWords})(?:$|[_-])`, 'i')
const secretCompound =
  /(?:access|refresh|id|auth|bearer|session)Token|(?:client|api|private|shared|webhook)Secret|(?:api|private|encryption|signing)Key|codeVerifier/i

/** Whether a field's name says that its value is a secret: `client_secret`, `apiKey`, but not `secretName`. */
export function isSecretFieldName(name: string): boolean {
  return secretSegment.test(name) || secretCompound.test(name)
}
