import { type JsonRecord, parseRecord, recordOf } from '#shared/json/fields.ts'
import { makeGiveWay } from '../../base/give-way.ts'

/**
 * Takes secrets out of what goes to a model on another computer. It is stricter than the redaction of logs where code
 * and settings are quoted, and it counts, so that the person sees that it was at work.
 */

const REDACTED = '[REDACTED]'
/** What can stand in the place of a secret. */
export const secretMark: RegExp = /\[REDACTED(?:_[A-Z]+)*\]/
const token = String.raw`[\w.~+/=-]`

/** What the known kinds of keys begin with. */
const keyForms = [
  'sk-(?:proj-|live-|test-|svcacct-|ant-|or-)?',
  'sk_(?:live|test)_',
  'github_pat_',
  'gh[pousr]_',
  'xox[baprs]-',
  'nsec1',
  'vx_(?:at|rt|lbp|key|agent|sk|mcp)_',
  'vx_v[12]:',
  'whsec_',
  'ops_',
  'gsk_',
].join('|')

const secretNames = 'token|secret|api_?key|password|cookie|authorization|accessToken|refreshToken'
const secretMember = new RegExp(`^(?:${secretNames})$`, 'i')

const assignment = String.raw`(?:token|api_?key|secret|password|cookie)[ \t]*=`
/** Code that finds a secret, and what says that there is none. */
const noSecret = String.raw`(?![=>]|\$?[([{]|[a-z_.]+\(.{0,200}\)|(?:null|nil|none|undefined|true|false)\b)`
const word = '[^\\s&"\'`;]+'

/** At the beginning of a token: it is none without a digit or a capital letter. */
const looksRandom = String.raw`(?=[\w-]{0,200}[A-Z0-9])`

/**
 * The order counts: whatever has a name before it goes as a whole. No pattern may look through the same long text again
 * and again, since files from anywhere pass here.
 */
const replacements: readonly (readonly [RegExp, string])[] = [
  [
    /-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----[^-]*(?:-{1,4}[^-]+)*-----END [A-Z0-9 ]*PRIVATE KEY-----/gi,
    '[REDACTED_PEM_KEY]',
  ],
  [/-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----(?:\\[rn]|[A-Za-z0-9+/=\s:-])*/gi, '[REDACTED_PEM_KEY]'],
  [/\b((?:postgres(?:ql)?|mysql|mongodb(?:\+srv)?|rediss?):\/\/)[^\s/:@]{0,1000}:[^\s@]{1,1000}@/gi, `$1${REDACTED}@`],
  [/(authorization\s*:\s*)[^\r\n",}]+/gi, `$1${REDACTED}`],
  [/((?:set-)?cookie\s*:\s*)[^\r\n",}]+/gi, `$1${REDACTED}`],
  [new RegExp(String.raw`(\bbearer\s+)${token}{4,}`, 'gi'), `$1${REDACTED}`],
  [new RegExp(String.raw`(?<!\w)(?:${keyForms})${token}{6,}`, 'g'), REDACTED],
  [/(?<!\w)vx1\.[\w-]{4,}\.[\w-]{6,}/g, REDACTED],
  [new RegExp(`vx-sec-ref:(?:${token}|:){4,}`, 'g'), REDACTED],
  [/AIza[\w-]{35}(?![\w-])/g, REDACTED],
  [/\bprod:[\w-]+\|[\w+/=-]{4,}/g, REDACTED],
  [new RegExp(String.raw`(?<!\w)hf_(?:[A-Za-z0-9]{10,}|${looksRandom}[\w-]{8,})`, 'g'), REDACTED],
  [new RegExp(String.raw`(?<!\w)re_${looksRandom}[\w-]{10,}`, 'g'), REDACTED],
  [/(?<![\w-])(?=[\w-]+\.[\w-]{4,}\.[\w-]{4})((?:[\w-]*?-)??)eyJ[\w-]+\.[\w-]+\.[\w-]+/g, `$1${REDACTED}`],
  [new RegExp(String.raw`(${assignment}[ \t]*(["'\x60]))(?:\\.|(?!\2)[^\s\\])+(?=\2)`, 'gi'), `$1${REDACTED}`],
  [new RegExp(`(${assignment})${noSecret}${word}`, 'gi'), `$1${REDACTED}`],
  // Behind a blank mostly stands code.
  [new RegExp(String.raw`(${assignment}[ \t]+)${noSecret}${word}(?=[ \t]*(?:$|;|#|--|/[/*]))`, 'gim'), `$1${REDACTED}`],
  [new RegExp(String.raw`("(?:${secretNames})"\s*:\s*")(?:[^"\\\r\n]|\\.)*`, 'gi'), `$1${REDACTED}`],
]

/** Each of these counts as often as it is found. */
const extraPatterns: readonly (readonly [RegExp, string])[] = [
  [/(?<![A-Z0-9])AKIA[A-Z0-9]{16}(?![A-Z0-9])/g, '[REDACTED_AWS_KEY]'],
  // Trackers know their users by the beginning of the path.
  [/(:6970(?:\/|%2F))[\w-]{6,}/gi, '$1[REDACTED_PASSKEY]'],
  [
    /\b(\w*(?:PRIVATE_KEY|SECRET_KEY|ACCESS_KEY|AUTH_TOKEN|API_TOKEN|CLIENT_SECRET|SIGNING_KEY)["']?\s*[:=]\s*["']?)(?!\[REDACTED)[^\s"'`;,]{6,}/gi,
    `$1${REDACTED}`,
  ],
]

export interface Redacted<Value> {
  readonly value: Value
  readonly redactedCount: number
}

/** A picture as a request holds it. It says nothing, and by chance a part of it looks like a key. */
const mediaUrl = /^data:[\w.+/-]*;base64,[A-Za-z0-9+/]*={0,2}$/

export function redactSecretsInText(text: string): Redacted<string> {
  if (mediaUrl.test(text)) return { value: text, redactedCount: 0 }
  const plain = replacements.reduce((left, [pattern, marker]) => left.replace(pattern, marker), text)
  let redactedCount = plain === text ? 0 : Math.max(1, plain.match(/\[REDACTED(?:_PEM_KEY)?\]/g)?.length ?? 0)
  const value = extraPatterns.reduce((left, [pattern, marker]) => {
    redactedCount += left.match(pattern)?.length ?? 0
    return left.replace(pattern, marker)
  }, plain)
  return { value, redactedCount }
}

/** Goes through all texts of a JSON value, also of one that is written as a text. What holds no secret stays the same object. */
export function redactSecretsInValue<Value>(value: Value): Redacted<Value>
export function redactSecretsInValue(value: unknown): Redacted<unknown> {
  if (typeof value === 'string') return redactSecretsInText(value)
  if (typeof value !== 'object' || value === null) return { value, redactedCount: 0 }
  const entries = Object.entries(value).map(([name, member]) => [name, redactMember(name, member)] as const)
  const redactedCount = entries.reduce((sum, [, member]) => sum + member.redactedCount, 0)
  if (redactedCount === 0) return { value, redactedCount }
  const members = entries.map(([name, member]) => [name, member.value] as const)
  return {
    value: Array.isArray(value) ? members.map(([, member]) => member) : Object.fromEntries(members),
    redactedCount,
  }
}

function redactMember(name: string, member: unknown): Redacted<unknown> {
  if (typeof member !== 'string' || !member) return redactSecretsInValue(member)
  if (secretMember.test(name)) return { value: REDACTED, redactedCount: 1 }
  // Of a call: a mark in the wrong place would make them unreadable for the server.
  const given = name === 'arguments' && parseRecord(member)
  if (!given) return redactSecretsInText(member)
  const { value, redactedCount } = redactSecretsInValue(given)
  return { value: redactedCount > 0 ? JSON.stringify(value) : member, redactedCount }
}

/** What models and tools have said; roles, names and ids have to stay as they are. */
const spokenFields = ['content', 'tool_calls', 'function_call', 'reasoning', 'reasoning_content', 'thinking']

/** For the messages of a model request. */
export async function redactMessageSecrets(messages: readonly unknown[]): Promise<Redacted<readonly unknown[]>> {
  let redactedCount = 0
  const value: unknown[] = []
  const giveWay = makeGiveWay()
  for (const entry of messages) {
    const message = recordOf(entry) ?? {}
    const spoken = Object.fromEntries(Object.entries(message).filter(([name]) => spokenFields.includes(name)))
    const redacted = redactSecretsInValue<JsonRecord>(spoken)
    redactedCount += redacted.redactedCount
    value.push(redacted.redactedCount > 0 ? { ...message, ...redacted.value } : entry)
    await giveWay()
  }
  return { value, redactedCount }
}
