/*
 * Brings back what was written earlier and not yet dealt with: a draft, waiting follow-ups and
 * sent prompts. Both handlers for found things merge the follow-ups through withFollowUps.
 * FoundUnsent then also restores the draft and its folder and passes the result through
 * returnUntaken, while FoundFollowUps may start the next follow-up at once. ReadForOther goes the
 * other way: it stores a draft and leaves the model alone.
 */
import { set } from '#platform/page/index.ts'
import { joinOpenDrafts } from '../../session/drafts.ts'
import { isAskedFor } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers } from '../model/app-shape.ts'
import { noFilesShown } from '../model/chat-info.ts'
import { SetAppConversation } from '../model/commands/conversations.ts'
import { StoreUnsent } from '../model/commands/unsent.ts'
import type { QueuedFollowUp } from '../model/composer-fields.ts'
import type { UnsentMessages } from '../model/messages/unsent.ts'
import { openDraftOf, type Unsent } from '../model/unsent.ts'
import { putThread } from './events/reduce-background-turn.ts'
import { startFollowUp } from './events/start-follow-up.ts'
import { returnUntaken } from './return-prompts.ts'

/** What was written before, in this window or in one that is closed. */
export const unsentHandlers: AppHandlers<UnsentMessages> = {
  FoundUnsent: (model, { unsent, isAll }) => {
    const those = (state: Unsent['state']) => unsent.filter((found) => found.state === state)
    const [draft] = those('draft')
    const found = draft && openDraftOf(draft)
    // It was written for that project, unless the person has just chosen another one.
    const { cwd = model.cwd } = draft ?? {}
    // The folder moves only while no conversation is open. Without a draft `cwd` falls back to the
    // model's own, so this is false.
    const isElsewhere = model.conversationId === '' && !model.askedFolder && cwd !== model.cwd
    const next = set(withFollowUps(model, those('waiting')), {
      unsent: isAll ? 'here' : 'lacks files',
      sentPrompts: [...model.sentPrompts, ...those('sent')],
      ...(draft && {
        draftRecord: { id: draft.id, createdAtMs: draft.createdAtMs, cwd: draft.cwd, undone: draft.undone },
      }),
      ...(found && { found: model.found ? joinOpenDrafts(model.found, found) : found }),
      ...(isElsewhere && { cwd, ...noFilesShown }),
    })
    return [returnUntaken(next), isElsewhere && SetAppConversation({ conversationId: '', cwd })]
  },
  FoundFollowUps: (model, { accountId, followUps, thread }, _, fresh) => {
    if (!isAskedFor(model, accountId)) return model
    const { conversationId, earlier, lastSyncedSeq, messages } = thread
    const next = withFollowUps(model, followUps)
    const isLoading = conversationId === model.loadingConversationId
    // A conversation that is on screen or in the background keeps the thread it has; the one that
    // came along is used only for an unknown conversation.
    const isKnown = conversationId === model.conversationId || conversationId in model.backgroundThreads
    // They can be sent by hand once it can be read.
    if (isLoading || (!isKnown && messages.length === 0)) return next
    const idle = { activeTurnId: '', submitting: false, streaming: false, cwd: model.cwd }
    const ready = isKnown ? next : putThread(next, { ...idle, conversationId, earlier, lastSyncedSeq, messages })
    // Acts as if a turn had just finished well. When nothing starts, `next` is returned and not
    // `ready`, so a thread put in just for this is dropped again.
    return startFollowUp(ready, conversationId, { kind: 'ended', ending: 'finished', text: '' }, fresh) ?? next
  },
  ReadForOther: (model, read, _, fresh) => {
    const accountId = model.authAccountId || model.awaitedAccountId
    const record = { id: fresh.uuid(), accountId, state: 'draft' as const, text: '', createdAtMs: fresh.now }
    // `read` is spread last, so what it carries wins over the defaults.
    return [model, StoreUnsent({ ...record, ...read })]
  },
}

function withFollowUps(model: AppModel, found: readonly QueuedFollowUp[]): AppModel {
  const { queuedFollowUps } = model
  const isNew = ({ id }: QueuedFollowUp) => !queuedFollowUps.some((queued) => queued.id === id)
  // Found ones go in front: a and b found, with b and c queued, gives a, b, c.
  return set(model, { queuedFollowUps: [...found.filter(isNew), ...queuedFollowUps] })
}
