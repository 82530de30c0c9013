/*
 * Puts the composer together: four groups of handlers form one update, and the view sends its
 * messages there. Two other ways lead into the same update: cited passages come through a
 * subscription, and `HandedOver` sends messages through its port.
 */
import { component, mergeHandlers, Port, set } from '#platform/page/index.ts'
import { citations } from './citations/citation-channel.ts'
import { HandedOver } from './handed-over.ts'
import { type ComposerShape, initialComposer, Msg } from './model.ts'
import { fieldHandlers } from './update/fields.ts'
import { intakeHandlers } from './update/intake.ts'
import { submitHandlers } from './update/submit.ts'
import { suggestionHandlers } from './update/suggestions.ts'
import { ComposerView } from './view/composer-view.tsx'

/** Where a person writes what the agent is to do: text, files and references, until they are sent. */
export const VXComposer = component<ComposerShape>('VXComposer', {
  init: () => initialComposer,
  keep: {
    // State is kept under the draft key, so composers with different keys keep separate drafts. A
    // missing key counts as the empty one.
    as: ({ draftKey = '' }) => draftKey,
    restore: (model) =>
      set(model, { imagesInWork: 0, documentsInWork: 0, ingestingUrl: null, draggingFiles: false, pasteNotice: null }),
  },
  update: mergeHandlers(fieldHandlers, submitHandlers, suggestionHandlers, intakeHandlers),
  // Each published passage becomes a message, with the citation's fields as its content.
  subscriptions: () => [citations().as(Msg.ReceivedCitation)],
  view: (here) => (
    <Port of={HandedOver} on={here.send}>
      {ComposerView(here)}
    </Port>
  ),
})
