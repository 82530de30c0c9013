import type { ImageAttachment } from '#shared/contracts/composer-payload.ts'
import type { Draft } from './drafts.ts'

/** Lets the rest of the page hand something to the composer, whichever one is on the page. */

export interface ComposerListeners {
  /** Takes a text, instead of what was typed or after it. */
  onPrefill(text: string, append: boolean): void
  /** Takes images, instead of those that it has or besides them. */
  onAttachments(attachments: readonly ImageAttachment[], replace: boolean): void
  /** Takes files, to read and attach them. */
  onFiles(files: readonly File[]): void
  /** A prompt comes back, in front of what was typed since or in its place; without one, the last that was sent. */
  onReturnedDraft(prompt: Draft | null, replace: boolean): void
}

const composers = new Set<ComposerListeners>()
/** The last text that came while there was no composer. */
let waitingPrefill: Parameters<ComposerListeners['onPrefill']> | null = null

/** Call the result when the composer goes away. */
export function registerComposerBridge(composer: ComposerListeners): () => void {
  composers.add(composer)
  if (waitingPrefill) composer.onPrefill(...waitingPrefill)
  waitingPrefill = null
  return () => composers.delete(composer)
}

/** False when the text has to wait for a composer. */
export function prefillComposer(text: string, append = false): boolean {
  waitingPrefill = composers.size > 0 ? null : [text, append]
  for (const composer of composers) composer.onPrefill(text, append)
  return composers.size > 0
}

/** False when there is no composer to take them. */
export function pushComposerAttachments(attachments: readonly ImageAttachment[], { replace = false } = {}): boolean {
  for (const composer of composers) composer.onAttachments(attachments, replace)
  return composers.size > 0
}

export function handFilesToComposer(files: readonly File[]): void {
  for (const composer of composers) composer.onFiles(files)
}

export function returnSubmittedDraft(prompt: Draft | null = null, { replace = false } = {}): void {
  for (const composer of composers) composer.onReturnedDraft(prompt, replace)
}
