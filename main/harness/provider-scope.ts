/** Whose sessions the harness serves: those of every provider, or of the named ones. */
export interface ProviderScope {
  readonly isAllowed: (providerID: string) => boolean
  /** For hooks that only a single provider's sessions run. */
  readonly filter: { readonly providerID?: string }
}

/** Null stands for every provider. `providerIDs` wins. */
export function harnessProviderScope(given: {
  readonly providerIDs?: readonly string[] | null
  readonly providerID?: string | null
}): ProviderScope {
  const chosen = given.providerIDs === undefined ? given.providerID : given.providerIDs
  if (chosen === undefined || chosen === null) return { isAllowed: () => true, filter: {} }
  const ids = new Set([chosen].flat().flatMap((id) => id.trim() || []))
  const [only] = ids
  return { isAllowed: (id) => ids.has(id), filter: ids.size === 1 ? { providerID: only } : {} }
}
