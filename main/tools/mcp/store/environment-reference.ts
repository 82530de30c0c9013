/**
 * A header or variable may say where its value comes from instead of holding a secret: "${TOKEN}", "${env:TOKEN}" or
 * "Bearer ${TOKEN}". It's kept as it is and resolved where it is used.
 */
const reference = /^(?:(Bearer|Basic|Token) )?\$\{(?:env:)?([A-Za-z_]\w*)\}$/

export const isEnvironmentReference = (value: string): boolean => reference.test(value)

/** Undefined when the variable isn't set, and for what is no reference. */
export function resolveReference(value: string, env: NodeJS.ProcessEnv): string | undefined {
  const [, scheme, name] = reference.exec(value) ?? []
  const found = name && env[name]
  if (!found) return undefined
  return scheme ? `${scheme} ${found}` : found
}

export interface SplitValues {
  /** Undefined when there are none. */
  readonly references?: Readonly<Record<string, string>>
  readonly secrets: readonly (readonly [name: string, value: string])[]
}

/** Tells what may lie open from what has to be sealed. Empty values are left out. */
export function splitSafeRefsAndSecrets(values: Readonly<Record<string, unknown>>): SplitValues {
  const named = Object.entries(values).flatMap(([name, value]) =>
    name.trim() && typeof value === 'string' && value ? [[name.trim(), value] as const] : [],
  )
  const references = named.filter(([, value]) => isEnvironmentReference(value))
  return {
    ...(references.length > 0 && { references: Object.fromEntries(references) }),
    secrets: named.filter(([, value]) => !isEnvironmentReference(value)),
  }
}
