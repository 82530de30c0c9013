import { setTimeout as wait } from 'node:timers/promises'
import { messageOf } from '#shared/text/message-of.ts'
import { personal, untilLeft } from '../../base/person.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

/** A page takes an end that it hears before the prompt's acknowledgement for that of the turn before. */
const acknowledgedMs = 150

type Ending = 'finished' | 'interrupted' | 'error'

/** Runs what a person types as a prompt and a feature answers by itself, as `/infer list`. */
export class TypedCommands {
  readonly #getRuntime: () => DesktopRuntime
  readonly #running = personal(
    () => new Map<AbortController, string>(),
    (running) => {
      for (const [control, conversationId] of running) {
        control.abort()
        this.#end(conversationId, 'interrupted')
      }
    },
  )

  constructor(getRuntime: () => DesktopRuntime) {
    this.#getRuntime = getRuntime
  }

  isCommand(text: string): boolean {
    return this.#find(text) !== undefined
  }

  /** The answer comes as that of a turn. False while there is one already, which it would end for the page. */
  run(text: string, conversation = '', { isBehind = false } = {}): boolean {
    const { engine, windowBus } = this.#getRuntime()
    const command = this.#find(text)
    if (!command) return false
    const conversationId = conversation || engine.getActiveConversationId()
    const running = this.#running()
    const isTaken = [...running.values()].includes(conversationId)
    if (isTaken || engine.isTurnActive(conversationId || undefined)) {
      const message = 'Commands have to wait until the agent has finished.'
      windowBus.pushEventToWeb({ kind: 'error', message, ...(conversationId && { conversationId }) })
      return false
    }
    // As with the first turn of a new chat, so that whoever reads the answer counts as having seen it.
    if (!isBehind && !engine.getActiveConversationId()) engine.setConversation(conversationId)
    const control = new AbortController()
    running.set(control, conversationId)
    const { signal } = control
    const left = untilLeft()
    const end = (ending: Ending, text: string) => {
      if (!left.aborted) this.#end(conversationId, signal.aborted ? 'interrupted' : ending, text)
    }
    const heard = wait(acknowledgedMs)
    Promise.try(() => command({ text: text.trim(), conversationId, signal }))
      .finally(() => heard)
      .then(
        (reply) => reply !== undefined && end('finished', reply),
        (error) => end('error', messageOf(error)),
      )
      .finally(() => running.delete(control))
    return true
  }

  /** Without an id those of all conversations. */
  interrupt(conversationId?: string): void {
    for (const [control, owner] of this.#running()) {
      if (conversationId === undefined || owner === conversationId) control.abort()
    }
  }

  #find(text: string) {
    const { commands } = this.#getRuntime().features
    const [, name = ''] = /^\/(\S+)/.exec(text.trim().toLowerCase()) ?? []
    return Object.hasOwn(commands, name) ? commands[name] : undefined
  }

  #end(conversation: string, ending: Ending, text = ''): void {
    const { engine } = this.#getRuntime()
    const conversationId = conversation || undefined
    if (ending === 'finished') engine.emitEngineEvent({ kind: 'reply', text, conversationId })
    const said = ending === 'error' ? text : ''
    engine.emitEngineEvent({ kind: 'ended', ending, text: said, conversationId, isByProgram: true })
  }
}
