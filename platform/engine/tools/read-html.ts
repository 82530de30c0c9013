import { fromThread } from './from-thread.ts'

/**
 * The text of the page at `address` for a model to read. A long page takes seconds, so that is done in a thread of its
 * own, which ends with the signal.
 */
export const readHtml = (html: string, address: string, signal: AbortSignal): Promise<string> =>
  fromThread(new URL('./html-thread.ts', import.meta.url), { html, address }, signal)
