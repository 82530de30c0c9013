import { component, mergeHandlers, set, subscription } from '#platform/page/index.ts'
import { registerComposerBridge } from '../session/composer-bridge.ts'
import { citations } from './citations/citation-channel.ts'
import { takeEarlyText } from './early-text.ts'
import { type ComposerMsg, type ComposerShape, initialComposer, Msg } from './model.ts'
import { fieldHandlers } from './update/fields.ts'
import { intakeHandlers } from './update/intake.ts'
import { submitHandlers } from './update/submit.ts'
import { suggestionHandlers } from './update/suggestions.ts'
import { ComposerView } from './view/composer-view.tsx'

/** Where a person writes what the agent is to do: text, files and references, until they are sent. */
export const VXComposer = component<ComposerShape>('VXComposer', {
  init: () => initialComposer,
  keep: {
    as: ({ draftKey = '' }) => draftKey,
    restore: (model) =>
      set(model, { imagesInWork: 0, documentsInWork: 0, ingestingUrl: null, draggingFiles: false, pasteNotice: null }),
  },
  update: mergeHandlers(fieldHandlers, submitHandlers, suggestionHandlers, intakeHandlers),
  subscriptions: () => [handedOver(), citations().as(Msg.ReceivedCitation)],
  view: ComposerView,
})

/** What other parts of the page put into the composer. */
const handedOver = subscription<ComposerMsg>('vx-composer/HandedOver', (emit) => {
  const unregister = registerComposerBridge({
    onPrefill: (text, append) => emit(Msg.AppliedExternalPrefill({ text, append })),
    onAttachments: (attachments, replace) => emit(Msg.ReceivedExternalAttachments({ attachments, replace })),
    onFiles: (files) => emit(Msg.ChoseFiles({ files })),
    onReturnedDraft: () => emit(Msg.ReturnedDraft()),
  })
  // After a text that has waited for the composer.
  const early = takeEarlyText()
  if (early) emit(Msg.AppliedExternalPrefill({ text: early, append: true }))
  return unregister
})
