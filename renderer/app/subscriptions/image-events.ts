import { subscription } from '#platform/page/index.ts'
import { AppMsg } from '../model/messages.ts'

/** Images that are pasted, and files that are dropped, anywhere on the page but in the composer, which sees to its own. */
export const imageEvents = subscription<AppMsg>('vantrel/AppImageEvents', (emit) => {
  /** Elements that the files have been dragged into and not yet out of: one inside the other. */
  let entered = 0
  const listening = new AbortController()
  const listen = <Type extends keyof WindowEventMap>(type: Type, hear: (event: WindowEventMap[Type]) => void) =>
    addEventListener(type, (event) => isInComposer(event.target) || hear(event), { signal: listening.signal })

  listen('paste', (event) => {
    // A spreadsheet gives its cells as text and as a picture.
    if (isField(event.target) && event.clipboardData?.types.includes('text/plain')) return
    const files = imageFilesOf(event.clipboardData)
    if (files.length === 0) return
    event.preventDefault()
    emit(AppMsg.AddedImageFiles({ files }))
  })
  listen('dragenter', (event) => {
    if (!carriesFiles(event.dataTransfer)) return
    event.preventDefault()
    entered++
    if (entered === 1) emit(AppMsg.DraggingImagesChanged({ dragging: true }))
  })
  listen('dragover', (event) => {
    if (!carriesFiles(event.dataTransfer)) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
  })
  listen('dragleave', (event) => {
    if (entered === 0) return
    event.preventDefault()
    entered--
    if (entered === 0) emit(AppMsg.DraggingImagesChanged({ dragging: false }))
  })
  listen('drop', (event) => {
    if (entered > 0 || carriesFiles(event.dataTransfer)) event.preventDefault()
    entered = 0
    emit(AppMsg.DraggingImagesChanged({ dragging: false }))
    const files = [...(event.dataTransfer?.files ?? [])]
    if (files.length > 0) emit(AppMsg.AddedImageFiles({ files }))
  })
  return () => listening.abort()
})

const isInComposer = (target: EventTarget | null) =>
  target instanceof Element && target.closest('.vx-composer-host') !== null

const isField = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'))

const carriesFiles = (transfer: DataTransfer | null): transfer is DataTransfer =>
  transfer !== null && (transfer.types.includes('Files') || transfer.files.length > 0)

/** The images on a clipboard or in what is dragged. */
export function imageFilesOf(transfer: DataTransfer | null): readonly File[] {
  const isImage = ({ type }: File) => type.toLowerCase().startsWith('image/')
  const items = [...(transfer?.items ?? [])].map((item) => item.getAsFile())
  const images = items.filter((file) => file !== null).filter(isImage)
  return images.length > 0 ? images : [...(transfer?.files ?? [])].filter(isImage)
}
