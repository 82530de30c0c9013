import { port } from '#platform/page/index.ts'
import { registerComposerBridge } from '../session/composer-bridge.ts'
import { type ComposerMsg, Msg } from './model.ts'

/**
 * What other parts of the page put into the composer. It is a port because its messages are drawn at once: a key that
 * was pressed before that would write over them.
 */
export const HandedOver = port<ComposerMsg>('vx-composer/HandedOver', (_element, _args, emit) => {
  const unregister = registerComposerBridge({
    onPrefill: (text, append) => emit(Msg.AppliedExternalPrefill({ text, append })),
    onAttachments: (attachments, replace) => emit(Msg.ReceivedExternalAttachments({ attachments, replace })),
    onFiles: (files) => emit(Msg.ChoseFiles({ files })),
    onReturnedDraft: (draft, replace) => emit(Msg.ReturnedDraft({ draft, replace })),
  })
  // After a text that has waited for the composer.
  const early = takeEarlyText()
  if (early) emit(Msg.AppliedExternalPrefill({ text: early, append: true }))
  return { detach: unregister }
})

/** What was typed while the page was loading: its document has a field for that, which then goes. */
function takeEarlyText(): string {
  const field = document.querySelector<HTMLTextAreaElement>('.vx-early-text')
  field?.remove()
  return field?.value ?? ''
}
