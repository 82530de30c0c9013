/** A release puts the address of the service here; `SUBQ_BASE_URL` goes before it. This one leads nowhere. */
const defaultBaseUrl = 'https://subq.example/v1'

/** Takes the service's address with or without the path of its interface. */
export function subqApiBaseUrl(base?: string | null): string {
  const address = (base ?? '').trim().replace(/\/+$/, '') || defaultBaseUrl
  const root = address.replace(/\/(chat\/completions|models)$/, '')
  return root.endsWith('/v1') ? root : `${root}/v1`
}

export const subqChatCompletionsUrl = (base?: string | null): string => `${subqApiBaseUrl(base)}/chat/completions`
export const subqModelsUrl = (base?: string | null): string => `${subqApiBaseUrl(base)}/models`
