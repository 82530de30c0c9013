import { set } from '#platform/page/index.ts'
import { joinOpenDrafts, nothingWritten } from '../../session/drafts.ts'
import type { ChatMessages, ComposerHandlers } from '../model.ts'
import { emptyComposer, rewrite } from './rewrite.ts'

/** The page knows what is being written in each conversation. The composer has that of the shown one in hand. */
export const chatHandlers: ComposerHandlers<ChatMessages> = {
  ChangedChat: (model, _, { begun = nothingWritten, chatGen, found = null, sessionId = '' }) => {
    const chat = { gen: chatGen, id: sessionId }
    const here =
      chatGen === model.chat.gen ? set(model, { chat }) : emptyComposer(model, { ...begun, chat, submitted: null })
    if (!found || found === model.found) return here
    return rewrite(here, joinOpenDrafts(found, here), { found })
  },
}
