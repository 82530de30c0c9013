import type { PendingPermission, PermissionReply, QuestionRequest } from '#shared/contracts/questions.ts'
import type { IdeEvent } from '#shared/ipc/events.ts'
import { personal } from '../../base/person.ts'
import { desktopShell } from '../../base/shell.ts'

export type OpenRequest =
  | { readonly kind: 'permission'; readonly request: PendingPermission }
  | { readonly kind: 'question'; readonly request: QuestionRequest }

/** What agents have asked and nobody has answered yet. Pages hear of each change, and the dock shows the number. */
export class OpenRequests {
  readonly #push: (event: IdeEvent) => void
  readonly #asked = personal(
    () => ({ permissions: new Map<string, PendingPermission>(), questions: new Map<string, QuestionRequest>() }),
    ({ permissions, questions }) => {
      for (const id of [...permissions.keys(), ...questions.keys()]) this.resolve(id)
    },
  )

  constructor(push: (event: IdeEvent) => void) {
    this.#push = push
  }

  /** Oldest first. */
  list(): { readonly permissions: readonly PendingPermission[]; readonly questions: readonly QuestionRequest[] } {
    const { permissions, questions } = this.#asked()
    return { permissions: [...permissions.values()], questions: [...questions.values()] }
  }

  /** The session that asks; undefined when nobody does any more. */
  sessionOf(id: string): string | undefined {
    const { permissions, questions } = this.#asked()
    return (permissions.get(id) ?? questions.get(id))?.sessionId
  }

  add(asked: OpenRequest): void {
    const { permissions, questions } = this.#asked()
    if (asked.kind === 'permission') {
      permissions.set(asked.request.id, asked.request)
      this.#push({ kind: 'permission_asked', request: asked.request })
    } else {
      questions.set(asked.request.id, asked.request)
      this.#push({ kind: 'question_asked', request: asked.request })
    }
    this.#showCount()
  }

  /** The answer may be told twice, by the agent and by the one who passed it on. Without one, nobody waits any more. */
  resolve(id: string, answer?: PermissionReply | 'replied' | 'cancelled'): void {
    const { permissions, questions } = this.#asked()
    if (permissions.delete(id)) {
      const reply = answer === 'once' || answer === 'always' ? answer : 'reject'
      this.#push({ kind: 'permission_replied', id, reply })
    } else if (questions.delete(id)) {
      this.#push({ kind: 'question_resolved', id, status: answer === 'replied' ? answer : 'cancelled' })
    } else return
    this.#showCount()
  }

  #showCount() {
    const { permissions, questions } = this.#asked()
    desktopShell.app.setBadge(permissions.size + questions.size)
  }
}
