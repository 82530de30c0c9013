import { subscription } from '#platform/page/index.ts'

/** Lets other places of the page begin a conversation, which stands beside the composer. */

const listeners = new Set<() => void>()

export function beginVoice(): void {
  for (const listener of listeners) listener()
}

export const voiceWanted = subscription<void>('voice/Wanted', (emit) => {
  listeners.add(emit)
  return () => listeners.delete(emit)
})
