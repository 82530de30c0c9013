import { personal } from '../../base/person.ts'

/** So much of what an agent says is kept. */
const PREVIEW_LENGTH = 240

/** The beginning of what an agent says in its turn, by conversation, for the notification at the end. */
export class ReplyPreviews {
  readonly #previews = personal(() => new Map<string, { text: string; answerStart: number }>())

  add(conversationId = '', text: string): void {
    const { text: said, answerStart } = this.#of(conversationId)
    this.#previews().set(conversationId, { text: (said + text).slice(0, PREVIEW_LENGTH), answerStart })
  }

  /** `again`: the last attempt at this answer failed, so what was said in it doesn't count. */
  beginAnswer(conversationId = '', again: boolean): void {
    const { text, answerStart } = this.#of(conversationId)
    const kept = again ? text.slice(0, answerStart) : `${text.trimEnd()} `.trimStart()
    this.#previews().set(conversationId, { text: kept, answerStart: kept.length })
  }

  read(conversationId = ''): string {
    return this.#of(conversationId).text.trim()
  }

  forget(conversationId = ''): void {
    this.#previews().delete(conversationId)
  }

  #of(conversationId: string) {
    return this.#previews().get(conversationId) ?? { text: '', answerStart: 0 }
  }
}
