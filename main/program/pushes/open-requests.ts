import type { PendingPermission, PermissionReply, QuestionRequest } from '#shared/contracts/questions.ts'
import type { IdeEvent } from '#shared/ipc/events.ts'
import { desktopShell } from '../../base/shell.ts'

export type OpenRequest =
  | { readonly kind: 'permission'; readonly request: PendingPermission }
  | { readonly kind: 'question'; readonly request: QuestionRequest }

/** What agents have asked and nobody has answered yet. Pages hear of each change, and the dock shows the number. */
export class OpenRequests {
  readonly #push: (event: IdeEvent) => void
  readonly #permissions = new Map<string, PendingPermission>()
  readonly #questions = new Map<string, QuestionRequest>()

  constructor(push: (event: IdeEvent) => void) {
    this.#push = push
  }

  /** Oldest first. */
  list(): { readonly permissions: readonly PendingPermission[]; readonly questions: readonly QuestionRequest[] } {
    return { permissions: [...this.#permissions.values()], questions: [...this.#questions.values()] }
  }

  /** The session that asks; undefined when nobody does any more. */
  sessionOf(id: string): string | undefined {
    return (this.#permissions.get(id) ?? this.#questions.get(id))?.sessionId
  }

  add(asked: OpenRequest): void {
    if (asked.kind === 'permission') {
      this.#permissions.set(asked.request.id, asked.request)
      this.#push({ kind: 'permission_asked', request: asked.request })
    } else {
      this.#questions.set(asked.request.id, asked.request)
      this.#push({ kind: 'question_asked', request: asked.request })
    }
    this.#showCount()
  }

  /** The answer may be told twice, by the agent and by the one who passed it on. Without one, nobody waits any more. */
  resolve(id: string, answer?: PermissionReply | 'replied' | 'cancelled'): void {
    if (this.#permissions.delete(id)) {
      const reply = answer === 'once' || answer === 'always' ? answer : 'reject'
      this.#push({ kind: 'permission_replied', id, reply })
    } else if (this.#questions.delete(id)) {
      this.#push({ kind: 'question_resolved', id, status: answer === 'replied' ? answer : 'cancelled' })
    } else return
    this.#showCount()
  }

  #showCount() {
    desktopShell.app.setBadge(this.#permissions.size + this.#questions.size)
  }
}
