/** The key that was typed into a page without a desktop host. It's forgotten with the page. */
let inMemoryWebKey = ''

export const readWebKey = (): string => inMemoryWebKey

export function keepWebKey(apiKey: string): void {
  inMemoryWebKey = apiKey.trim()
}
