/*
 * Decides whether an action may go ahead, and holds back those that need the user's word. `assert`
 * works out the effect from the rules, lets the hooks change it, then returns, fails, or opens a
 * question and waits on its `Deferred`. `reply` finds that question in the shared `open` map and
 * settles it, which wakes the waiting call. An interrupted wait is settled as rejected, so the
 * entry leaves the map either way. Rules are evaluated anew at each check, so a saved or removed
 * one counts from the next check on.
 */
import { isAbsolute } from 'node:path'
import { Deferred, Effect } from 'effect'
import { EngineError, EngineToolError } from '../contract/common.ts'
import type { PermissionEvaluateEvent, PermissionRequest } from '../contract/plugin.ts'
import type { PermissionReply, PermissionRule, SavedRule } from '../contract/records.ts'
import { newID } from '../ids.ts'
import type { EngineParts, Permission } from '../parts.ts'
import { storeOp } from '../store/database.ts'
import { chosenModel } from '../turn/chosen-model.ts'
import { RunningCall } from '../turn/running-call.ts'
import { deniesTool, effectOf, rulesToSave } from './rules.ts'

interface Question {
  readonly id: string
  readonly request: PermissionRequest
  /** What a saved rule has to allow to answer it. */
  readonly settledBy: PermissionRequest
  /** Whether the rules ask, so that a saved one may answer; a hook's question is for the user alone. */
  readonly byRule: boolean
  /** What "always" stores. */
  readonly toSave: readonly Omit<SavedRule, 'id'>[]
  readonly answer: Deferred.Deferred<void, EngineToolError>
}

type Needs = Pick<EngineParts, 'agents' | 'catalogue' | 'config' | 'events' | 'hooks' | 'store'>

export function makePermission(needs: Needs): Permission {
  const { agents, events, hooks, store } = needs
  const open = new Map<string, Question>()
  // Added through `restrict` and applied to every session; nothing here takes one out again.
  const restrictions: PermissionRule[] = []

  const ruledEffect = (request: PermissionRequest) => {
    const session = store.sessions.get(request.sessionID)
    return effectOf(request, session && agents.get(session.agent), store.permissionRules.list, restrictions)
  }

  const assert = Effect.fnUntraced(function* (request: PermissionRequest) {
    const { sessionID, action, resources, metadata = {}, message = '' } = request
    const ruled = ruledEffect(request)
    const call = yield* RunningCall
    // The hooks change this object in place, so the decision is read from `event` afterwards;
    // `ruled` keeps what the rules said before.
    const event: PermissionEvaluateEvent = {
      sessionID,
      action,
      resources,
      metadata,
      callID: call?.id,
      effect: ruled,
      message,
      reasons: [],
      eachTime: false,
    }
    const session = store.sessions.get(sessionID)
    yield* hooks
      .run('evaluate', event, session && chosenModel(needs, session)?.providerID)
      .pipe(Effect.mapError((failure) => new EngineToolError({ message: failure.message })))

    if (event.effect === 'deny') {
      // The request's own message is a question, no reason.
      const reason = event.message === message ? '' : event.message
      return yield* refused('rule', reason || `Permission denied: ${action}.`)
    }
    const settledBy = { ...request, ...event.sameAs }
    // A hook's `sameAs` replaces fields of the request, and the result is judged again. If the
    // rules allow that form, no question is needed, unless `eachTime` is set.
    const isSettled = event.sameAs !== undefined && !event.eachTime && ruledEffect(settledBy) === 'allow'
    if (event.effect !== 'ask' || isSettled) return
    // Comes after the early returns, so a diff is made only for a request that still needs a
    // question. It can fail the call here, before anyone is asked.
    const diff = yield* diffIn(request, event)
    const shown = { ...(diff && { diff }), ...(call && { callID: call.outermostID }) }
    yield* ask(request, settledBy, event, ruled === 'ask' && !event.eachTime, shown, call)
  })

  const ask = (
    request: PermissionRequest,
    settledBy: PermissionRequest,
    { eachTime, message, reasons }: PermissionEvaluateEvent,
    byRule: boolean,
    shown: { readonly diff?: string; readonly callID?: string },
    call?: RunningCall,
  ) =>
    Effect.acquireUseRelease(
      Effect.sync(() => {
        const { sessionID, action, resources, input } = request
        const toSave = eachTime ? [] : rulesToSave(settledBy)
        const answer = Deferred.makeUnsafe<void, EngineToolError>()
        const question: Question = { id: newID('per'), request, settledBy, byRule, toSave, answer }
        // Must be in the map before the event goes out, since a listener may reply at once.
        open.set(question.id, question)
        const always = toSave.map(({ resource }) => resource)
        const asked = { sessionID, id: question.id, action, resources, message, reasons, always }
        events.publish('permission.asked', { ...asked, ...(input && { input }), ...shown })
        return question
      }),
      ({ answer }) => Deferred.await(answer),
      (question) =>
        Effect.sync(() => {
          // The release also runs after a normal answer, but then the entry is gone and both lines
          // do nothing. If it is still there, the wait was cut short, and the refusal is left on
          // the call.
          if (call && open.has(question.id)) call.refusal = refused('rule', 'Stopped before it was allowed.')
          settle(question, 'reject')
        }),
    )

  /** Does nothing when the question has been answered. */
  const settle = ({ id, request, answer }: Question, reply: PermissionReply, message?: string) => {
    if (!open.delete(id)) return
    events.publish('permission.replied', { sessionID: request.sessionID, requestID: id, reply })
    const rejected = ['The user rejected this action.', message?.trim()].filter(Boolean).join(' ')
    Deferred.doneUnsafe(answer, reply === 'reject' ? Effect.fail(refused('user', rejected)) : Effect.void)
  }

  return {
    assert,
    restrict: (rule) => restrictions.push(rule),
    hides: deniesTool,
    reply: ({ sessionID, requestID, decision, message }) =>
      storeOp(() => {
        const question = open.get(requestID)
        if (question?.request.sessionID !== sessionID) throw notFound('This request is no longer open.')
        // The rules are stored before the loop below, which judges the other open questions by
        // them.
        if (decision === 'always') question.toSave.forEach(store.permissionRules.add)
        settle(question, decision, message)
        if (decision !== 'always') return
        // Questions of other sessions are looked at too. Settling deletes entries during the walk,
        // which a `Map` iterator allows.
        for (const other of open.values()) {
          if (other.byRule && ruledEffect(other.settledBy) === 'allow') settle(other, 'always')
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

/**
 * A change that doesn't fit is worth no question. But where the agent may not just look, that would tell it what a file
 * holds: there the call says so once it is allowed.
 */
function diffIn({ diff, resources }: PermissionRequest, { reasons }: PermissionEvaluateEvent) {
  // With a hook's reasons or an absolute resource, a failing diff is left out and the question is
  // asked all the same. Otherwise an `EngineToolError` fails the call at once, while other errors
  // still just drop the diff.
  const isOpen = reasons.length === 0 && !resources.some((resource) => isAbsolute(resource))
  return Effect.tryPromise({ try: async () => diff?.(), catch: (error) => error }).pipe(
    Effect.catch((error) =>
      isOpen && error instanceof EngineToolError ? Effect.fail(error) : Effect.succeed(undefined),
    ),
  )
}

/** The call comes to nothing, but hasn't failed: whoever looks at its end can tell by the metadata. */
const refused = (refusedBy: 'user' | 'rule', message: string) =>
  new EngineToolError({ message, metadata: { refusedBy } })

const notFound = (message: string) => new EngineError({ code: 'not_found', message })
