/** What a link of the program points at: `vantrel://chat/…`. Phone apps hand such links to the page. */
export type DeepLink =
  | { readonly kind: 'conversation'; readonly conversationId: string }
  | { readonly kind: 'project'; readonly projectId: string }
  | { readonly kind: 'project_thread'; readonly projectId: string; readonly conversationId: string }
  | { readonly kind: 'settings'; readonly section?: string }
  | { readonly kind: 'environments' }
  | { readonly kind: 'machine'; readonly hostId: string }
  | { readonly kind: 'pair'; readonly code?: string; readonly localOrigin?: string; readonly endpointId?: string }
  | { readonly kind: 'unknown' }

/** Also takes the path alone, `/chat/…`. */
export function parseDeepLink(text: string): DeepLink {
  const [, path = '', query = ''] = /^(?:vantrel:\/\/|\/)([^?#]*)(?:\?([^#]*))?/i.exec(text.trim()) ?? []
  const segments = path.split('/').map((segment) => segment.trim())
  // Splitting comes before decoding, so an encoded slash stays inside its id.
  const [place, id, part, partId] = segments.filter(Boolean).map(decode)
  if (place === 'chat' && id) return { kind: 'conversation', conversationId: id }
  // Must come before the shorter `projects` case, which takes `projects/p1/threads` when no thread
  // id follows.
  if (place === 'projects' && id && part === 'threads' && partId) {
    return { kind: 'project_thread', projectId: id, conversationId: partId }
  }
  if (place === 'projects' && id) return { kind: 'project', projectId: id }
  if (place === 'settings') return { kind: 'settings', ...(id && { section: id }) }
  if (place === 'environments') return { kind: 'environments' }
  if (place === 'machines' && id) return { kind: 'machine', hostId: id }
  if (place === 'pair') return { kind: 'pair', ...pairing(new URLSearchParams(query)) }
  return { kind: 'unknown' }
}

/**
 * A stray `%`, as in `100%`, makes the decoder throw; the segment then stays as written.
 */
function decode(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    return segment
  }
}

/**
 * Missing and blank parameters leave no key: `code=%20A1%20&localOrigin=` gives just `code: 'A1'`.
 */
const pairing = (query: URLSearchParams) =>
  Object.fromEntries(
    ['code', 'localOrigin', 'endpointId'].map((name) => [name, query.get(name)?.trim()]).filter(([, value]) => value),
  )
