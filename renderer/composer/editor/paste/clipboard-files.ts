/** The files that a paste is about. Office programs put a picture of a text beside it. */
export function collectPastedFiles(clipboard: DataTransfer | null): readonly File[] {
  const isText = clipboard?.getData('text/plain').trim() && holdsText(clipboard.getData('text/html'))
  return isText ? [] : collectClipboardFiles(clipboard)
}

const holdsText = (html: string) =>
  html !== '' && new DOMParser().parseFromString(html, 'text/html').body.textContent.trim() !== ''

/** The files on a clipboard or in what is dragged, each once. Those that can't be attached are refused by name later. */
export function collectClipboardFiles(transfer: DataTransfer | null): readonly File[] {
  if (!transfer) return []
  const items = [...transfer.items].map((item) => (item.kind === 'file' ? item.getAsFile() : null))
  const files = items.filter((file) => file !== null)
  const known = new Map<string, File>()
  for (const file of files.length > 0 ? files : transfer.files) {
    known.set([file.name, file.size, file.type].join('\n'), file)
  }
  return [...known.values()]
}
