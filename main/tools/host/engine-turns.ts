import type { EngineHostEvent } from '../../host/ipc/host-event.ts'
import type { AgentTurnEnd, AgentTurns } from './session-runner.ts'

/** What turns need of the engine host. */
export interface TurnEngine {
  addEventListener(listener: (event: EngineHostEvent) => void): () => void
  sendPrompt(text: string, options: TurnPlace): Promise<void>
  steer(text: string, options: TurnPlace): Promise<void>
  interrupt(conversationId: string): Promise<void>
}
interface TurnPlace {
  readonly conversationId: string
  readonly model?: string
  readonly cwd?: string
}

/** Turns that go straight to the engine: on this computer, and without anybody who leads them. */
export const engineTurns = (engine: TurnEngine): AgentTurns => ({
  async runTurn({ conversationId, prompt, cwd, model }) {
    const { promise: ended, resolve } = Promise.withResolvers<AgentTurnEnd>()
    const stopListening = engine.addEventListener(readTurn(conversationId, resolve))
    try {
      await engine.sendPrompt(prompt, { conversationId, cwd, model })
      return await ended
    } finally {
      stopListening()
    }
  },
  async steer({ conversationId, message, model }) {
    await engine.steer(message, { conversationId, model })
    return { ok: true }
  },
  interrupt: (conversationId) => engine.interrupt(conversationId),
})

/** An agent says something before most of its tool calls; what it says last is its answer. */
function readTurn(conversationId: string, onEnd: (end: AgentTurnEnd) => void) {
  let earlier = ''
  let reply = ''
  return (event: EngineHostEvent) => {
    if (!('conversationId' in event) || event.conversationId !== conversationId) return
    if (event.kind === 'answer_started') {
      if (!event.again) earlier = reply.trim() || earlier
      reply = ''
    }
    if (event.kind === 'reply') reply += event.text
    if (event.kind === 'ended') {
      const { ending, text } = event
      const ok = ['finished', 'acknowledged', 'length'].includes(ending)
      onEnd({ ok, ending, reply: reply.trim() || earlier || text, errorText: ok ? '' : text })
    }
  }
}
