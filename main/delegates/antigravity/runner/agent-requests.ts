/*
 * Puts an agent's requests to a person and gives the agent the reply. A handler builds the prompt,
 * `#hold` files it under a new id and emits it, and the promise that the agent waits on resolves
 * in `#end`. Replies, an abort and `withdraw` all lead to `#end`; the first to come removes the
 * entry, so later ones change nothing. A permission request that is really a choice between
 * options goes out as a question with one field.
 */
import { type JsonRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { RequestHandler } from '../../../acp/connection.ts'
import type { QuestionAnswer } from '../../runs.ts'
import { buildElicitationForm, buildElicitationResponse } from '../protocol/elicitation.ts'
import { describePermission, type PermissionDecision, pickPermissionOption } from '../protocol/permission.ts'
import type { AcpAgentRunnerEvent } from '../runner-events.ts'

/**
 * Either `decide` or `answer` is set, and that tells permissions from questions: a reply of the
 * wrong sort returns false and leaves the request open.
 */
interface Hold {
  readonly decide?: (decision: PermissionDecision) => JsonRecord
  readonly answer?: (answers: QuestionAnswer | undefined) => JsonRecord
  /** What the agent hears when nobody answers. */
  readonly withdrawn: JsonRecord
  readonly end: (answer: JsonRecord) => void
}

const cancelled = { outcome: { outcome: 'cancelled' } }

/** What the agent has asked and still waits for. */
export class AgentRequests {
  readonly #emit: (event: AcpAgentRunnerEvent) => void
  readonly #findCall: (toolCallId: string) => JsonRecord | undefined
  readonly #holds = new Map<string, Hold>()
  #lastId = 0

  /** `findCall` gives what the agent has told of a tool call before. */
  constructor(emit: (event: AcpAgentRunnerEvent) => void, findCall: (toolCallId: string) => JsonRecord | undefined) {
    this.#emit = emit
    this.#findCall = findCall
  }

  readonly handlers: Readonly<Record<string, RequestHandler>> = {
    'session/request_permission': (params, signal) => this.#askPermission(recordOf(params) ?? {}, signal),
    ...Object.fromEntries(
      ['elicitation/create', 'session/elicitation', '_session/elicitation'].map((method) => [
        method,
        (params: unknown, signal: AbortSignal) => this.#askQuestion(params, signal),
      ]),
    ),
  }

  get areOpen(): boolean {
    return this.#holds.size > 0
  }

  /** False when nobody waits for it any more. The same for questions. */
  replyPermission(requestId: string, decision: PermissionDecision): boolean {
    const hold = this.#holds.get(requestId)
    return hold?.decide ? this.#end(requestId, hold.decide(decision)) : false
  }

  /** Without answers the person has declined. */
  replyQuestion(requestId: string, answers: QuestionAnswer | undefined): boolean {
    const hold = this.#holds.get(requestId)
    return hold?.answer ? this.#end(requestId, hold.answer(answers)) : false
  }

  /** Nobody will answer any more. */
  withdraw(): void {
    // Deleting the current entry of a Map during its iteration doesn't make the loop skip others.
    for (const [id, { withdrawn }] of this.#holds) this.#end(id, withdrawn)
  }

  #askPermission(params: JsonRecord, signal: AbortSignal): Promise<JsonRecord> {
    const told = recordOf(params.toolCall) ?? {}
    const known = this.#findCall(trimmedTextOf(told.toolCallId) ?? '')
    // What this request says of the call wins over what was told before; the earlier record only
    // fills gaps.
    const { isChoice, ...request } = describePermission(params, { ...known, ...told })
    const { options, title } = request
    // Without an option id the agent hears `cancelled`, so a decision that no option fits still
    // ends the request.
    const select = (optionId?: string) => (optionId ? { outcome: { outcome: 'selected', optionId } } : cancelled)
    if (!isChoice) {
      const decide = (decision: PermissionDecision) => select(pickPermissionOption(options, decision))
      return this.#hold(signal, { decide, withdrawn: cancelled }, (requestId) =>
        this.#emit({ kind: 'permission_requested', prompt: { requestId, ...request } }),
      )
    }
    const choices = options.map(({ name: label, optionId: value }) => ({ value, label }))
    const field = { key: 'choice', type: 'string', title, required: true, options: choices } as const
    // The choice is looked up among the options on offer. With options `a` and `b`, the choice `b`
    // selects `b`, while `x` or no answers at all give `cancelled`.
    const answer = (answers?: QuestionAnswer) =>
      select(options.find(({ optionId }) => optionId === answers?.choice)?.optionId)
    return this.#hold(signal, { answer, withdrawn: cancelled }, (requestId) => {
      const source = 'permission_options'
      this.#emit({ kind: 'question_requested', prompt: { requestId, source, title, fields: [field] } })
    })
  }

  #askQuestion(params: unknown, signal: AbortSignal): Promise<JsonRecord> {
    const form = buildElicitationForm(params)
    // The response is built from the same form that was shown, kept here until the answer comes.
    const answer = (answers?: QuestionAnswer) => buildElicitationResponse(form, answers)
    return this.#hold(signal, { answer, withdrawn: { action: 'cancel' } }, (requestId) => {
      const fields = form.fields.map(({ shown }) => shown)
      this.#emit({
        kind: 'question_requested',
        prompt: { requestId, source: 'elicitation', title: form.title, fields },
      })
    })
  }

  #hold(signal: AbortSignal, hold: Omit<Hold, 'end'>, tell: (requestId: string) => void): Promise<JsonRecord> {
    const requestId = `agy_request_${++this.#lastId}`
    const { promise, resolve } = Promise.withResolvers<JsonRecord>()
    // Must come before `tell`: a listener that replies while the event is being emitted has to
    // find the entry, or its reply would return false and the promise would stay pending.
    this.#holds.set(requestId, { ...hold, end: resolve })
    // An abort after the answer finds no entry and does nothing.
    signal.addEventListener('abort', () => this.#end(requestId, hold.withdrawn), { once: true })
    tell(requestId) // it may be answered at once
    return promise
  }

  #end(requestId: string, answer: JsonRecord): boolean {
    const hold = this.#holds.get(requestId)
    if (!hold) return false
    // Removed before anyone is told, so a listener to `request_closed` no longer counts this
    // request in `areOpen`.
    this.#holds.delete(requestId)
    hold.end(answer)
    this.#emit({ kind: 'request_closed', requestId })
    return true
  }
}
