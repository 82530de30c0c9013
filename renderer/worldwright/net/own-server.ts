import { pageUrl } from '#platform/shell/urls.ts'

/**
 * Whether a game server has sent this page. The page that comes with the program has none: others are reached by their
 * address, or through a page of their own.
 */
export const hasGameServer = () => !pageUrl().startsWith('vantrel://app/')

/** Where the page comes from; empty outside a page. */
export const pageOrigin = () => (globalThis as { location?: { origin: string } }).location?.origin ?? ''
