/*
 * Picks one variant of a reply and fills its {{name}} places from the variables. Unless the
 * rotation is 'first', the invocation number walks through the variants in turn: with three of
 * them, 4 gives index 1.
 */
import type { FastPathRender } from './rule.ts'

/** Fills a reply. `missingVariables` names each place for which there was nothing. */
export function renderFastPathTemplate(
  { rotation, variants }: FastPathRender,
  variables: Readonly<Record<string, string>>,
  invocation: number,
): { readonly text: string; readonly missingVariables: readonly string[] } {
  const index = rotation === 'first' ? 0 : Math.abs(invocation) % variants.length
  const missing = new Set<string>()
  const text = (variants[index] ?? '').replace(/\{\{ *([\w.-]+) *\}\}/g, (_, name: string) => {
    // The own-property check keeps a place called {{constructor}} from finding what every object
    // inherits. An empty value counts as missing too.
    const value = Object.hasOwn(variables, name) ? variables[name] : ''
    if (!value) missing.add(name)
    return value ?? ''
  })
  return { text: text.trim(), missingVariables: [...missing] }
}
