import { set } from '#platform/page/index.ts'
import {
  type ChatMessages,
  type ComposerDraftSnapshot,
  type ComposerHandlers,
  type ComposerModel,
  Event,
  emptyDraft,
  type UnsentPrompt,
} from '../model.ts'
import { draftOf, emptyComposer, isEmptyDraft } from './rewrite.ts'

/** So many conversations keep what was begun in them. */
const MOST_UNSENT = 50

/** Each conversation keeps what is being written in it, the new chat too. */
export const chatHandlers: ComposerHandlers<ChatMessages> = {
  ChangedChat: (model, _, { begun = '', chatGen, sessionId = '' }) => {
    const chat = { gen: chatGen, id: sessionId }
    if (chatGen === model.chat.gen) return set(model, { chat })
    const { [sessionId]: known, ...others } = withUnsent(model, model.chat.id, model)
    const unsent = known ?? { ...nothingBegun, prompt: begun }
    const next = emptyComposer(model, { ...unsent, chat, unsent: others, submitted: null })
    return [next, Event.ChangedDraft({ prompt: next.prompt })]
  },
}

const nothingBegun: UnsentPrompt = { ...emptyDraft, editing: null }

function withUnsent({ unsent }: ComposerModel, id: string, begun: UnsentPrompt): ComposerModel['unsent'] {
  const { [id]: _, ...others } = unsent
  if (isEmptyDraft(begun) && !begun.editing) return others
  const kept = Object.entries(others).slice(1 - MOST_UNSENT)
  return { ...Object.fromEntries(kept), [id]: { ...draftOf(begun), editing: begun.editing } }
}

/** Adds to what is being written in a conversation, which may have been left meanwhile. */
export function addToDraft(
  model: ComposerModel,
  chatId: string,
  add: (draft: ComposerDraftSnapshot) => Partial<ComposerDraftSnapshot>,
): ComposerModel {
  if (chatId === model.chat.id) return set(model, add(model))
  const begun = model.unsent[chatId] ?? nothingBegun
  return set(model, { unsent: withUnsent(model, chatId, { ...begun, ...add(begun) }) })
}
