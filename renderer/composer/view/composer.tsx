import { component, mergeHandlers, Port, port, set } from '#platform/page/index.ts'
import { citations } from '../citations/citation-channel.ts'
import { HandedOver } from '../handed-over.ts'
import { type ComposerMsg, type ComposerShape, initialComposer, Msg } from '../model.ts'
import { chatHandlers } from '../update/chats.ts'
import { fieldHandlers } from '../update/fields.ts'
import { intakeHandlers } from '../update/intake.ts'
import { submitHandlers } from '../update/submit.ts'
import { suggestionHandlers } from '../update/suggestions.ts'
import { ComposerView } from './composer-view.tsx'

/** Where a person writes what the agent is to do: text, files and references, until they are sent. */
export const VXComposer = component<ComposerShape>('VXComposer', {
  init: ({ chatGen, sessionId = '' }) => set(initialComposer, { chat: { gen: chatGen, id: sessionId } }),
  keep: {
    as: ({ draftKey = '' }) => draftKey,
    restore: (model) =>
      set(model, { imagesInWork: 0, documentsInWork: 0, ingestingUrl: null, draggingFiles: false, pasteNotice: null }),
  },
  update: mergeHandlers(chatHandlers, fieldHandlers, submitHandlers, suggestionHandlers, intakeHandlers),
  subscriptions: () => [citations().as(Msg.ReceivedCitation)],
  view: (here) => (
    <Port of={ShownChat} args={{ gen: here.props.chatGen, id: here.props.sessionId }} on={here.send}>
      <Port of={HandedOver} on={here.send}>
        {ComposerView(here)}
      </Port>
    </Port>
  ),
})

/** A port because its messages are drawn at once: nobody sees or goes on with what belongs to another conversation. */
const ShownChat = port<ComposerMsg, { gen: number | undefined; id: string | undefined }>(
  'vx-composer/ShownChat',
  (_element, _args, emit) => {
    const tell = () => emit(Msg.ChangedChat())
    tell() // what was kept may be that of another one
    return { change: tell }
  },
)
