import { Effect } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { SessionHooks } from '../contract/plugin.ts'
import type { ModelMessage, SessionInfo } from '../contract/records.ts'
import { newID } from '../ids.ts'
import type { EngineParts, FailedRequest, ModelRequest, ResolvedModel } from '../parts.ts'
import type { EngineStore } from '../store/store.ts'
import { askAside } from '../turn/ask-aside.ts'
import { contextMessages } from './checkpoint.ts'
import { shortened } from './shorten.ts'
import { isTooLong, lastAnswer, openRequest, startOfTail, windowIsFull } from './window.ts'

const summaryRequest =
  'Write the summary of our conversation up to here, as you were instructed. Somebody who has read only your summary must be able to go on with the work.'

/** Of the window, for what is to be summarised. */
const largestShare = 0.8
const smallestShare = 0.2

export interface Compaction {
  /** Sessions that somebody wants compacted before their next request, whatever room is left. */
  readonly asked: Set<string>
  /** Whether it is to happen before the next request. */
  readonly isDue: (sessionID: string, to: ResolvedModel) => boolean
  /**
   * Puts a summary in the place of the session's older messages; nothing is deleted. Does nothing when there was no
   * answer since the last time. When it fails or is interrupted the transcript stays as it was. An agent at rest isn't told
   * to go on: the end of its last turn may have been taken back.
   */
  readonly run: (
    session: SessionInfo,
    to: ResolvedModel,
    state?: 'at rest',
  ) => Effect.Effect<void, EngineError | FailedRequest>
}

export function makeCompaction(
  needs: Pick<EngineParts, 'agents' | 'config' | 'hooks' | 'models'> & { store: EngineStore },
): Compaction {
  const { config, hooks, store } = needs
  const asked = new Set<string>()

  /** The conversation may be too long already, by how much is only estimated: every attempt tells half as much of it. */
  const summarise = (
    about: Pick<ModelRequest, 'sessionID' | 'to' | 'messages'>,
    share = largestShare,
  ): Effect.Effect<string, EngineError | FailedRequest> => {
    const told = shortened(about.messages, about.to.model.limit.context * share)
    const messages: ModelMessage[] = [...told, { role: 'user', content: summaryRequest }]
    return askAside(needs, { ...about, kind: 'compaction', messages }).pipe(
      Effect.filterOrFail(
        (summary) => summary !== '',
        () => new EngineError({ code: 'model', message: 'The model wrote no summary of the conversation.' }),
      ),
      Effect.catchIf(
        (error) => isTooLong(error) && share > smallestShare,
        () => summarise(about, share / 2),
      ),
    )
  }

  return {
    asked,
    isDue: (sessionID, { model }) =>
      asked.has(sessionID) ||
      windowIsFull(store.transcript.readContext(sessionID), model.limit.context, config.compaction),
    run: Effect.fnUntraced(function* (session, to, state) {
      asked.delete(session.id)
      const context = store.transcript.readContext(session.id)
      if (!lastAnswer(context)) return
      const event: SessionHooks['compaction'] = {
        sessionID: session.id,
        model: { providerID: to.provider.id, id: to.model.id },
        messages: contextMessages(context, to.provider.id),
        contextTokens: to.model.limit.context,
      }
      yield* hooks.run('compaction', event, to.provider.id)
      const summary =
        event.result?.summary ?? (yield* summarise({ sessionID: session.id, to, messages: event.messages }))
      // A hook that says something about the tail decides about it, also that there is none.
      const chosen = event.result?.metadata
      const keepID = chosen ? chosen.keepID : startOfTail(context, config.compaction)
      const request = state === 'at rest' ? undefined : openRequest(context, keepID, config.compaction)
      const now = Date.now()
      store.transcript.append(session.id, {
        type: 'compaction',
        id: newID('msg'),
        summary,
        ...(keepID !== undefined && { keepID }),
        ...(request !== undefined && { request }),
        time: { created: now, completed: now },
      })
    }),
  }
}
