import { pcmChunksToWavBase64, type WavSound } from '../samples.ts'
import { HEARD_RATE, SPOKEN_RATE } from './protocol.ts'

/** Six minutes of the person, at ten pieces a second. */
const MOST_CHUNKS = 3600

/** What both sides of a conversation have said in one turn. */
export class TurnSound {
  readonly #chunks = { user: [] as string[], assistant: [] as string[] }

  add(role: 'user' | 'assistant', pcm16Base64: string): void {
    const chunks = this.#chunks[role]
    if (chunks.length < MOST_CHUNKS) chunks.push(pcm16Base64)
  }

  /** As files, which takes a moment. Null for who has said nothing. */
  encode(): { readonly userAudio: WavSound | null; readonly assistantAudio: WavSound | null } {
    return {
      userAudio: pcmChunksToWavBase64(this.#chunks.user, SPOKEN_RATE),
      assistantAudio: pcmChunksToWavBase64(this.#chunks.assistant, HEARD_RATE),
    }
  }
}
