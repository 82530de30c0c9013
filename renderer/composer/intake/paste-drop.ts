/*
 * Turns drag, drop and paste events on the composer into messages: one for the highlight, one for
 * the chosen files. Drags and drops are caught on the way down to the editor, pastes on the way
 * back up, so the editor gets the first say on a paste. One abort signal removes all the listeners
 * on detach.
 */
import { port } from '#platform/page/index.ts'
import { collectClipboardFiles, collectPastedFiles } from '../editor/paste/clipboard-files.ts'
import { type ComposerMsg, Msg } from '../model.ts'

/** Takes the files that are dropped anywhere on the composer, and those that are pasted outside of its editor. */
export const PasteDrop = port<ComposerMsg>('vx-composer/PasteDrop', (composer, _, emit) => {
  const gone = new AbortController()
  // Before the editor, which would take a file for text.
  const first = { capture: true, signal: gone.signal }

  const offer = (event: DragEvent) => {
    if (!event.dataTransfer?.types.includes('Files')) return
    // Browsers allow a drop only where the drag's default is prevented.
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
    emit(Msg.ChangedDraggingImages({ dragging: true }))
  }
  composer.addEventListener('dragenter', offer, first)
  composer.addEventListener('dragover', offer, first)
  const leave = ({ relatedTarget }: DragEvent) => {
    // `dragleave` also fires between elements inside. `relatedTarget` is what the pointer enters,
    // or null outside the window, and `contains(null)` is false.
    if (!composer.contains(relatedTarget as Node | null)) emit(Msg.ChangedDraggingImages({ dragging: false }))
  }
  composer.addEventListener('dragleave', leave, first)

  const take = (event: Event, files: readonly File[]) => {
    // Without files the event goes on to the editor; a paste that was already handled isn't
    // attached as well.
    if (files.length === 0 || event.defaultPrevented) return
    event.preventDefault()
    emit(Msg.ChoseFiles({ files }))
  }
  const drop = (event: DragEvent) => {
    emit(Msg.ChangedDraggingImages({ dragging: false }))
    take(event, collectClipboardFiles(event.dataTransfer))
  }
  composer.addEventListener('drop', drop, first)
  composer.addEventListener('paste', (event) => take(event, collectPastedFiles(event.clipboardData)), {
    signal: gone.signal,
  })
  return { detach: () => gone.abort() }
})
