/*
 * Takes back the last turn, puts it back, undoes unclear files, and forks a conversation. Most
 * requests first check that nothing runs or loads, then put the conversation into
 * loadingConversationId and ask for a command whose result comes back to the matching Settled
 * handler. That field is the lock between the two, so a second click finds it taken. Where the
 * words stay on screen the Settled handler frees it, and otherwise it stays until the conversation
 * is loaded again. A command that the program itself answered needs no host and is taken back in
 * the model at once.
 */
import { type Fresh, set } from '#platform/page/index.ts'
import { isEmptyDraft } from '../../session/drafts.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import { pathWithin } from '../model/chat-info-preview.ts'
import { FocusComposer, ReturnSubmittedDraft } from '../model/commands/page.ts'
import { ForkHere, ForkSessionFromTurn, PutBackTurn, UndoTurn, UndoUnclear } from '../model/commands/past-turns.ts'
import { draftIn } from '../model/composer-fields.ts'
import {
  conversationDisplayTitle,
  isReadHere,
  isShownInCloud,
  upsertConversationSummary,
} from '../model/conversations.ts'
import type { PastTurnMessages } from '../model/messages/past-turns.ts'
import { showConversation } from '../model/show-conversation.ts'
import { type AppMessage, canPutBack } from '../model/transcript.ts'
import { readSentPrompt, wordsAndNames } from './compose-prompt.ts'
import { followFiles, nameByFirstPrompt, notUndone } from './events/follow-revert.ts'
import { showToast } from './show-toast.ts'

/** Going back: the last turn taken back and put back, and forks of a conversation. */
export const pastTurnHandlers: AppHandlers<PastTurnMessages> = {
  RequestedUndoTurn: (model, _, __, fresh) => {
    const { conversationId, loadingConversationId, messages, streaming, submitting } = model
    // The prompt is looked up in messages itself, not copied, because takeBackCommand later finds
    // its place by identity.
    const prompt = messages.findLast(({ role }) => role === 'user')
    if (!prompt || streaming || submitting || loadingConversationId) return model
    const keepsWords = isShownInCloud(model)
    if (messages.at(-1)?.isByProgram) return takeBackCommand(model, prompt, fresh)
    // What was undone before could no longer be put back.
    if (keepsWords && canPutBack(model)) return model
    // Until the conversation is loaded again. A second click would take back another turn.
    return [set(model, { loadingConversationId: conversationId }), UndoTurn({ conversationId, prompt, keepsWords })]
  },
  // An error for a conversation that is no longer shown is still told, but the lock is left alone,
  // since it may belong to the conversation shown now.
  SettledUndoTurn: (model, settled, _, fresh) => {
    const { conversationId, prompt, keepsWords, error, commands = [], unclearFiles } = settled
    const skippedFiles = settled.skippedFiles?.map((path) => pathWithin(model.cwd, path)) ?? []
    if (conversationId !== model.conversationId) return error ? showToast(model, error) : model
    if (error) return showToast(set(model, { loadingConversationId: '' }), error)
    // The first entry is the model with its notice and the rest are requests. They are carried
    // along into both endings below, or the toast would lose what it asked for.
    const [told, ...requests] =
      commands.length > 0 ? showToast(noteCommands(model, commands), notUndone(skippedFiles, commands)) : [model]
    // With words that stay, the lock is freed here and the prompt isn't offered again. Otherwise
    // the lock is kept for the reload and sayAgain may bring the prompt back into the message
    // field.
    if (keepsWords) {
      const idle = set(told, { loadingConversationId: '' })
      return [followFiles(idle, { unclearFiles }), ...requests, FocusComposer({})]
    }
    const [next, ...further] = sayAgain(told, prompt, fresh)
    return [next, ...requests, ...further]
  },

  // Paths collected here are handed to UndoUnclear as its exceptions when the rest is undone.
  KeptUnclearFile: (model, { path }) =>
    model.undone ? set(model, { undone: { ...model.undone, keptFiles: [...model.undone.keptFiles, path] } }) : model,
  RequestedUndoUnclear: (model) => {
    const { conversationId, loadingConversationId, streaming, submitting, undone } = model
    if (!undone || !canPutBack(model) || streaming || submitting || loadingConversationId) return model
    const keepsWords = isShownInCloud(model)
    return [
      set(model, { loadingConversationId: conversationId }),
      UndoUnclear({ conversationId, except: undone.keptFiles, keepsWords }),
    ]
  },
  SettledUndoUnclear: (model, settled) => settleFiles(model, settled, {}),

  RequestedPutBack: (model) => {
    const { conversationId, loadingConversationId, streaming, submitting } = model
    if (!canPutBack(model) || streaming || submitting || loadingConversationId) return model
    const keepsWords = isShownInCloud(model)
    return [set(model, { loadingConversationId: conversationId }), PutBackTurn({ conversationId, keepsWords })]
  },
  SettledPutBack: (model, settled) => settleFiles(model, settled, { putBack: true }),

  // A conversation read here is forked here under a fresh id. Another one needs a session id that
  // isn't blank and an account; the active project is the scope if there is one, else the account.
  RequestedForkFromTurn: (model, { sessionId: given, replySeq, turnId }, _, fresh) => {
    if (isReadHere(model)) return forkHere(model, replySeq, fresh.uuid())
    const sessionId = given.trim()
    const projectId = model.tp.activeProjectId?.trim()
    if (!sessionId || !model.authAccountId) return model
    const scope = projectId
      ? ({ scope: 'project', scopeId: projectId } as const)
      : ({ scope: 'account', scopeId: model.authAccountId } as const)
    return [
      set(model, { loadingConversationId: sessionId }),
      ForkSessionFromTurn({ ...scope, sessionId, replySeq, turnId }),
    ]
  },
  SettledForkFromTurn: (model, { sessionId, ok, forkedSessionId: id, forkedTitle, error }, { page }, { now }) => {
    // The person has gone elsewhere meanwhile.
    if (model.conversationId !== sessionId || model.loadingConversationId !== sessionId) return model
    // From here on the lock is free, also when the fork failed, so it can be asked for again.
    const settled = set(model, { loadingConversationId: '' })
    if (!ok || !id) return showToast(settled, error ?? 'The conversation could not be forked.')
    const sourceDevice = isReadHere(model) ? '' : 'cloud'
    const summary = { id, title: forkedTitle || 'Forked session', workspace: model.cwd, sourceDevice }
    // The fork enters the list before it is shown, since showConversation is given no more than
    // its id.
    const conversations = upsertConversationSummary(model.conversations, { ...summary, updatedMs: now })
    return showConversation(set(settled, { conversations }), { id }, page)
  },
}

/** Beside the files that are left, of which the host has told before. */
function noteCommands(model: AppModel, commands: readonly string[]): AppModel {
  // Earlier commands come first and each is kept once: "git push" followed by "git push" and "npm
  // i" gives two entries.
  const { conversationId, leftByUndo } = model
  const { files, commands: before } = leftByUndo ?? { files: [], commands: [] }
  return set(model, { leftByUndo: { conversationId, files, commands: [...new Set([...before, ...commands])] } })
}

/** Mostly somebody wants to say it better. What they are writing stays, unless it is a prompt that was taken back before. */
function sayAgain(model: AppModel, message: AppMessage, { now: createdAtMs, uuid }: Fresh): AppStep {
  // A draft may be replaced if it is empty or still has the words noted at the last undo. An edit
  // in progress or a found prompt also prevents it. The new words are noted under undone, so that
  // the next undo can replace them in turn.
  const { draftRecord, editing, found } = model
  const draft = draftIn(model)
  const isFree = isEmptyDraft(draft) || wordsAndNames(draft) === draftRecord?.undone
  if (!isFree || editing || found) return [model]
  const prompt = readSentPrompt(message)
  const record = { ...(draftRecord ?? { id: uuid(), createdAtMs }), undone: wordsAndNames(prompt) }
  return [set(model, { draftRecord: record }), ReturnSubmittedDraft({ prompt, replace: true }), FocusComposer({})]
}

/** What the agent has done before stays. A cloud that has the words would bring them again. */
function takeBackCommand(model: AppModel, prompt: AppMessage, fresh: Fresh): AppStep {
  // Cuts off the prompt and all after it: with the prompt third of four messages, two are left. A
  // prompt that isn't in the list would give -1 and cut off just the last message.
  const messages = model.messages.slice(0, model.messages.indexOf(prompt))
  const next = isShownInCloud(model) ? model : nameByFirstPrompt(set(model, { messages }), model.messages)
  return sayAgain(next, prompt, fresh)
}

/** Where words don't stay, the conversation is loaded again. */
function settleFiles(
  model: AppModel,
  { conversationId, keepsWords, error }: PastTurnMessages['SettledPutBack'],
  change: { putBack?: true },
): AppStep {
  // The lock is touched only if the settled conversation is the shown one; an error is told either
  // way.
  const isShown = conversationId === model.conversationId
  if (error) return showToast(isShown ? set(model, { loadingConversationId: '' }) : model, error)
  if (!isShown) return [model]
  return [keepsWords ? followFiles(set(model, { loadingConversationId: '' }), change) : model, FocusComposer({})]
}

/**
 * Needs the conversation's entry in the list for the title, and does nothing while something
 * loads.
 */
function forkHere(model: AppModel, replySeq: number, forkId: string): AppStep {
  const { conversationId, conversations, loadingConversationId, messages } = model
  const original = conversations.find(({ id }) => id === conversationId)
  if (!original || loadingConversationId) return [model]
  // In front: lists cut off the end of a title.
  const title = `Fork: ${conversationDisplayTitle(original)}`
  // replySeq is used as a count of messages from the start. With 2 of 6 messages, the last four
  // are below; if the first of their two prompts was answered by the program, promptsBelow is 1.
  const below = messages.slice(replySeq)
  // The agent doesn't know of commands that the program has answered.
  const prompts = below.filter(({ role }, index) => role === 'user' && !below[index + 1]?.isByProgram)
  return [
    set(model, { loadingConversationId: conversationId }),
    ForkHere({ conversationId, forkId, title, promptsBelow: prompts.length }),
  ]
}
