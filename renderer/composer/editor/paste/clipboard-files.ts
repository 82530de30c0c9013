import { isTabularPaste } from './pasted-html.ts'

/** The files that a paste is about. A spreadsheet puts a picture of its cells beside their text. */
export function collectPastedFiles(clipboard: DataTransfer | null): readonly File[] {
  const html = clipboard?.getData('text/html') ?? ''
  const isTable = html !== '' && isTabularPaste(html, clipboard?.getData('text/plain') ?? '')
  return isTable ? [] : collectClipboardFiles(clipboard)
}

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
