import { Deferred, Effect } from 'effect'
import { EngineError, EngineToolError } from '../contract/common.ts'
import type { EngineDefinition } from '../contract/engine.ts'
import type { PermissionRequest } from '../contract/plugin.ts'
import type { PermissionReply } from '../contract/records.ts'
import { newID } from '../ids.ts'
import type { EngineParts, Permission } from '../parts.ts'
import { storeOp } from '../store/database.ts'
import { chosenModel } from '../turn/chosen-model.ts'
import { deniesTool, effectOf, rulesToSave } from './rules.ts'

interface Question {
  readonly id: string
  readonly request: PermissionRequest
  /** Whether the rules ask, so that a saved one may answer; a hook's question is for the user alone. */
  readonly byRule: boolean
  readonly answer: Deferred.Deferred<void, EngineToolError>
}

type Needs = Pick<EngineParts, 'agents' | 'catalogue' | 'config' | 'events' | 'hooks' | 'store'>

export function makePermission(needs: Needs, rulesOfHost: EngineDefinition['rules']): Permission {
  const { agents, events, hooks, store } = needs
  const open = new Map<string, Question>()

  const ruledEffect = (request: PermissionRequest) => {
    const session = store.sessions.get(request.sessionID)
    return effectOf(request, session && agents.get(session.agent), store.permissionRules.list, rulesOfHost?.())
  }

  const assert = Effect.fnUntraced(function* (request: PermissionRequest) {
    const { sessionID, action, resources, metadata = {}, message = '', confirm } = request
    const ruled = ruledEffect(request)
    const event = {
      sessionID,
      action,
      resources,
      metadata,
      effect: confirm && ruled === 'allow' ? 'ask' : ruled,
      message,
    }
    const session = store.sessions.get(sessionID)
    yield* hooks
      .run('evaluate', event, session && chosenModel(needs, session)?.providerID)
      .pipe(Effect.mapError((failure) => new EngineToolError({ message: failure.message })))

    if (event.effect === 'deny') {
      // The request's own message is a question, no reason.
      const reason = event.message === message ? '' : event.message
      return yield* new EngineToolError({ message: reason || `Permission denied: ${action}.` })
    }
    if (event.effect === 'ask' || confirm) yield* ask(request, event.message, ruled === 'ask' && !confirm)
  })

  const ask = (request: PermissionRequest, message: string, byRule: boolean) =>
    Effect.acquireUseRelease(
      Effect.sync(() => {
        const { sessionID, action, resources } = request
        const question: Question = { id: newID('per'), request, byRule, answer: Deferred.makeUnsafe() }
        open.set(question.id, question)
        const eachTime = request.confirm || rulesToSave(request).length === 0
        const asked = { sessionID, id: question.id, action, resources, message }
        events.publish('permission.asked', { ...asked, ...(eachTime && { eachTime }) })
        return question
      }),
      ({ answer }) => Deferred.await(answer),
      (question) => Effect.sync(() => settle(question, 'reject')),
    )

  /** Does nothing when the question has been answered. */
  const settle = ({ id, request, answer }: Question, reply: PermissionReply, message?: string) => {
    if (!open.delete(id)) return
    events.publish('permission.replied', { sessionID: request.sessionID, requestID: id, reply })
    const rejected = ['The user rejected this action.', message?.trim()].filter(Boolean).join(' ')
    Deferred.doneUnsafe(
      answer,
      reply === 'reject' ? Effect.fail(new EngineToolError({ message: rejected })) : Effect.void,
    )
  }

  return {
    assert,
    hides: deniesTool,
    reply: ({ sessionID, requestID, decision, message }) =>
      storeOp(() => {
        const question = open.get(requestID)
        if (question?.request.sessionID !== sessionID) throw notFound('This request is no longer open.')
        if (decision === 'always') rulesToSave(question.request).forEach(store.permissionRules.add)
        settle(question, decision, message)
        if (decision !== 'always') return
        for (const other of open.values()) {
          if (other.byRule && ruledEffect(other.request) === 'allow') settle(other, 'always')
        }
      }),
    saved: {
      list: () => storeOp(store.permissionRules.list),
      remove: ({ id }) =>
        storeOp(() => {
          if (!store.permissionRules.remove(id)) throw notFound(`There is no saved rule ${id}.`)
        }),
    },
  }
}

const notFound = (message: string) => new EngineError({ code: 'not_found', message })
