import { component, mergeHandlers, once, Port, port, set } from '#platform/page/index.ts'
import { citations } from '../citations/citation-channel.ts'
import { HandedOver } from '../handed-over.ts'
import { findUnmeasured, pdfLength } from '../intake/pdf-length.ts'
import {
  type ComposerModel,
  type ComposerMsg,
  type ComposerProps,
  type ComposerShape,
  initialComposer,
  Msg,
} from '../model.ts'
import { chatHandlers } from '../update/chats.ts'
import { fieldHandlers } from '../update/fields.ts'
import { intakeHandlers } from '../update/intake.ts'
import { submitHandlers } from '../update/submit.ts'
import { suggestionHandlers } from '../update/suggestions.ts'
import { tellDraft } from '../update/tell-draft.ts'
import { ComposerView } from './composer-view.tsx'

/** Where a person writes what the agent is to do: text, files and references, until they are sent. */
export const VXComposer = component<ComposerShape>('VXComposer', {
  init: ({ chatGen, sessionId = '' }) => set(initialComposer, { chat: { gen: chatGen, id: sessionId } }),
  keep: {
    as: ({ draftKey = '' }) => draftKey,
    restore: (model) =>
      set(model, {
        // Where the page keeps the draft, what it has is newer.
        chat: { id: model.chat.id },
        ingestingUrl: null,
        draggingFiles: false,
        pasteNotice: null,
      }),
  },
  update: tellDraft(mergeHandlers(chatHandlers, fieldHandlers, submitHandlers, suggestionHandlers, intakeHandlers)),
  subscriptions: (model, props) => [
    citations().as(Msg.ReceivedCitation),
    measuredPdf(model),
    hasAwaitedHistory(model, props) &&
      once(`vx-composer/GoOnBack:${props.earlierHistory}`, Msg.SteppedHistory({ direction: 'backward' })),
  ],
  view: (here) => (
    <Port of={ShownChat} args={shownChat(here.props)} on={here.send}>
      <Port of={HandedOver} on={here.send}>
        {ComposerView(here)}
      </Port>
    </Port>
  ),
})

function measuredPdf({ fileAttachments }: ComposerModel) {
  const file = findUnmeasured(fileAttachments)
  return file && pdfLength(file).as(Msg.MeasuredPdf)
}

/** They may hold no prompt; then the next ones are asked for. */
const hasAwaitedHistory = ({ awaitedHistory, chat }: ComposerModel, { chatGen, earlierHistory = '' }: ComposerProps) =>
  awaitedHistory !== '' && awaitedHistory !== earlierHistory && chat.gen === chatGen

const shownChat = ({ chatGen, found, sessionId }: ComposerProps) => ({ chatGen, found, sessionId })

/** A port because its messages are drawn at once: nobody sees or goes on with what belongs to another conversation. */
const ShownChat = port<ComposerMsg, ReturnType<typeof shownChat>>('vx-composer/ShownChat', (_element, _args, emit) => {
  const tell = () => emit(Msg.ChangedChat())
  tell() // what was kept may be that of another one
  emit(Msg.Appeared())
  return { change: tell }
})
