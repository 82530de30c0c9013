import { messageOf } from '#shared/text/message-of.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/** Runs what a person types as a prompt and a feature answers by itself, as `/infer list`. */
export class TypedCommands {
  readonly #getRuntime: () => DesktopRuntime
  readonly #running = new Map<AbortController, string>()

  constructor(getRuntime: () => DesktopRuntime) {
    this.#getRuntime = getRuntime
  }

  /** False for a text that is no command. The answer comes as that of a turn. */
  run(text: string, conversation = ''): boolean {
    const { engine, features } = this.#getRuntime()
    const [, name = ''] = /^\/(\S+)/.exec(text.trim().toLowerCase()) ?? []
    const command = Object.hasOwn(features.commands, name) ? features.commands[name] : undefined
    if (!command) return false
    const conversationId = conversation || engine.getActiveConversationId()
    const control = new AbortController()
    this.#running.set(control, conversationId)
    const { signal } = control
    Promise.try(() => command({ text: text.trim(), conversationId, signal }))
      .then(
        (reply) => reply !== undefined && this.#end(conversationId, signal.aborted ? 'interrupted' : 'finished', reply),
        (error) => this.#end(conversationId, signal.aborted ? 'interrupted' : 'error', messageOf(error)),
      )
      .finally(() => this.#running.delete(control))
    return true
  }

  /** Without an id those of all conversations. */
  interrupt(conversationId?: string): void {
    for (const [control, owner] of this.#running) {
      if (conversationId === undefined || owner === conversationId) control.abort()
    }
  }

  #end(conversation: string, ending: 'finished' | 'interrupted' | 'error', text: string): void {
    const { engine } = this.#getRuntime()
    const conversationId = conversation || undefined
    if (ending === 'finished') engine.emitEngineEvent({ kind: 'reply', text, conversationId })
    engine.emitEngineEvent({ kind: 'ended', ending, text: ending === 'error' ? text : '', conversationId })
  }
}
