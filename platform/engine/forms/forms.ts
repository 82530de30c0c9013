/*
 * Keeps the forms that wait for a person's answer. Asking publishes the form and then waits on its
 * deferred, which a reply fulfils and a cancellation fails. The map of open forms decides who
 * settles a form: whoever takes it out also publishes its end.
 */
import { Deferred, Effect } from 'effect'
import { EngineError, EngineToolError, type Json } from '../contract/common.ts'
import type { Op } from '../contract/engine.ts'
import { newID } from '../ids.ts'
import type { EngineParts, Forms } from '../parts.ts'

interface Form {
  readonly id: string
  readonly sessionID: string
  readonly answer: Deferred.Deferred<Readonly<Record<string, Json>>, EngineToolError>
}

export function makeForms({ events }: Pick<EngineParts, 'events'>): Forms {
  const open = new Map<string, Form>()

  const onOpen = (sessionID: string, formID: string, act: (form: Form) => void): Op<void> =>
    Effect.suspend(() => {
      const form = open.get(formID)
      // A form of another session gets the same error as one that is closed, so a form can be
      // settled only through its own session.
      if (form?.sessionID === sessionID) return Effect.succeed(act(form))
      return Effect.fail(new EngineError({ code: 'not_found', message: 'This form is no longer open.' }))
    })

  const cancel = ({ id, sessionID, answer }: Form, message = '') => {
    open.delete(id)
    events.publish('form.cancelled', { sessionID, id })
    Deferred.doneUnsafe(answer, Effect.fail(new EngineToolError({ message: message.trim() })))
  }

  return {
    // If the wait is interrupted, the form is still in the map on release and gets cancelled
    // there. After a reply or a cancellation it is gone, and release does nothing.
    ask: ({ sessionID, title, fields }) =>
      Effect.acquireUseRelease(
        Effect.sync(() => {
          const form: Form = { id: newID('frm'), sessionID, answer: Deferred.makeUnsafe() }
          open.set(form.id, form)
          events.publish('form.created', { form: { id: form.id, sessionID, title, fields } })
          return form
        }),
        ({ answer }) => Deferred.await(answer),
        (form) => Effect.sync(() => open.has(form.id) && cancel(form)),
      ),
    reply: ({ sessionID, formID, answer }) =>
      onOpen(sessionID, formID, (form) => {
        // Taken out before the waiting caller goes on, or its release would publish a cancellation
        // after the reply.
        open.delete(formID)
        events.publish('form.replied', { sessionID, id: formID })
        Deferred.doneUnsafe(form.answer, Effect.succeed(answer))
      }),
    cancel: ({ sessionID, formID, message }) => onOpen(sessionID, formID, (form) => cancel(form, message)),
  }
}
