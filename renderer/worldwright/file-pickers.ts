/*
 * Brings files that a player picks or drops into the game: archives go to importZipFile and .glb
 * models to uploadCustomAsset. Two hidden inputs are made once, and the returned methods click
 * them, while listeners on the window send the first dropped file to the archive import, whatever
 * its type. Where the host can import worlds itself, importWorld asks the host and leaves the
 * archive input alone.
 */
import type { WorldwrightClientController } from './client/controller.ts'
import { getWorldwrightHost, importWorldZipViaHost } from './files/worldwright-host.ts'

/** The ways in which files come into the game: dialogs, and files that are dropped on the page. */
export function openFilePickers(game: WorldwrightClientController) {
  const archives = pickerFor('.zip,.gxworld.zip', (file) => game.importZipFile(file))
  const models = pickerFor('.glb', (file) => game.uploadCustomAsset(file))
  takeDroppedFiles(game)
  return {
    async importWorld() {
      if (!getWorldwrightHost()?.importWorldZip) return archives.click()
      // A failure of the host becomes null here, so nothing is imported and the caller hears of no
      // error.
      const chosen = await importWorldZipViaHost().catch(() => null)
      if (chosen) await game.importZipFile(new File([chosen.bytes], chosen.filename, { type: 'application/zip' }))
    },
    pickModel: () => models.click(),
  }
}

function pickerFor(accept: string, take: (file: File) => unknown): HTMLInputElement {
  const picker = Object.assign(document.createElement('input'), { type: 'file', accept, hidden: true })
  picker.addEventListener('change', () => {
    const [file] = picker.files ?? []
    if (file) take(file)
    picker.value = '' // or the same file couldn't be chosen again
  })
  document.body.append(picker)
  return picker
}

function takeDroppedFiles(game: WorldwrightClientController): void {
  addEventListener('dragover', (event) => {
    // Without this the browser refuses the drop, and no drop event follows.
    event.preventDefault()
    game.setDragActive(true)
  })
  addEventListener('dragleave', ({ relatedTarget }) => {
    // Moving between two elements of the page also fires dragleave, but then relatedTarget names
    // the element entered.
    if (!relatedTarget) game.setDragActive(false)
  })
  addEventListener('drop', (event) => {
    event.preventDefault()
    game.setDragActive(false)
    const [file] = event.dataTransfer?.files ?? []
    if (file) void game.importZipFile(file)
  })
}
