import { Effect } from 'effect'
import { command, subscription } from '#platform/page/index.ts'

/** Lets other places of the page begin, mute and end a conversation, which stands beside the composer. */

/** `change`: with the voice that is chosen now. */
export type VoiceWish = 'begin' | 'mute' | 'change' | 'end'

const listeners = new Set<(wish: VoiceWish) => void>()

const tell = (wish: VoiceWish) => {
  for (const listener of listeners) listener(wish)
}

export const beginVoice = (): void => tell('begin')

export const SteerVoice = command<{ wish: VoiceWish }>('voice/Steer', ({ wish }) => Effect.sync(() => tell(wish)))

export const voiceWanted = subscription<VoiceWish>('voice/Wanted', (emit) => {
  listeners.add(emit)
  return () => listeners.delete(emit)
})
