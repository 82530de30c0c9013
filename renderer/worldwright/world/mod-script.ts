/** A quick look at a script's text before it is sent. Only the game server runs it. */

const SCRIPT_LIMIT_BYTES = 65_536

/**
 * These patterns look at plain text, so a match inside a comment or a string counts too.
 */
const forbidden = [
  { pattern: /\bimport\s*\(/, error: 'Dynamic import() is disallowed in mod scripts' },
  { pattern: /\b__proto__\b/, error: 'Prototype mutation (__proto__) is disallowed in mod scripts' },
]

/** What the server calls when something happens. */
const hooks = ['onPiecePlaced', 'onChatTrigger', 'onTick'] as const
export type ModHook = (typeof hooks)[number]

export interface ModScriptValidation {
  readonly ok: boolean
  readonly errors: readonly string[]
  readonly detectedHooks: readonly ModHook[]
  readonly sizeBytes: number
}

export function validateModScript(source: string, limitBytes = SCRIPT_LIMIT_BYTES): ModScriptValidation {
  // The limit is in UTF-8 bytes, not characters: "é" has length 1 but counts as 2.
  const sizeBytes = new TextEncoder().encode(source).length
  const errors = forbidden.filter(({ pattern }) => pattern.test(source)).map(({ error }) => error)
  if (sizeBytes > limitBytes) errors.unshift(`Mod script exceeds ${limitBytes} byte limit (${sizeBytes} bytes)`)
  // Put in front last, so this error comes first, then the size, then the forbidden patterns.
  if (!source.trim()) errors.unshift('Mod script source must not be empty')
  // Finds definitions and assignments, not mere calls such as `onTick(1)`. The result follows the
  // order of `hooks`, not of the source.
  const detectedHooks = hooks.filter((hook) =>
    new RegExp(`function\\s+${hook}\\b|(hooks|exports)\\.${hook}\\s*=`).test(source),
  )
  return { ok: errors.length === 0, errors, detectedHooks, sizeBytes }
}
