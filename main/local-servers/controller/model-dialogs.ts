/*
 * Builds the desktop actions that let the person confirm, pick and open model files. The pickers
 * share one helper, which prepares the start folder and opens the dialog; single picks are then
 * cut down to one path or null. The window is asked for anew at each dialog, so no reference to an
 * old one is kept here.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import type { ShellWindow } from '#platform/shell/types.ts'
import { desktopShell } from '../../base/shell.ts'
import { revealInFileManager } from '../../host/windows/reveal.ts'
import type { DesktopActions } from './model-desk.ts'

const gguf = { name: 'GGUF Models', extensions: ['gguf'] }
const anyModel = { name: 'Model Checkpoints', extensions: ['gguf', 'safetensors', 'bin', 'onnx'] }
const torrent = { name: 'BitTorrent Metainfo', extensions: ['torrent'] }

/** Lets the person choose and see model files. Dialogs belong to a window. */
export function modelDialogs(window: () => ShellWindow | null): DesktopActions {
  const choose = (title: string, filter: typeof gguf, folder?: string, multiple = false) => {
    // A dialog can't begin in a folder that isn't there yet.
    if (folder) mkdirSync(folder, { recursive: true })
    return desktopShell.dialogs.open(window(), { title, filters: [filter], defaultPath: folder, multiple })
  }
  // An empty list becomes null, so callers of the single pickers test one value and not a length.
  const first = (files: readonly string[]) => files[0] ?? null
  return {
    async confirmDelete(file, name = path.basename(file)) {
      const answer = await desktopShell.dialogs.message(window(), {
        kind: 'warning',
        title: 'Delete model file',
        message: `Delete “${name}”?`,
        detail: `${file}\nThe program can't fetch this file again.`,
        buttons: ['Cancel', 'Delete'],
        defaultId: 0,
        cancelId: 0,
      })
      // The answer is the index of a button: 1 is Delete, while 0, which is also defaultId and
      // cancelId, counts as a refusal.
      return answer === 1
    },
    async confirmReplace(name) {
      const answer = await desktopShell.dialogs.message(window(), {
        kind: 'warning',
        title: 'Import model',
        message: `Replace “${name}”?`,
        detail: 'The program keeps one imported model. The file that it was copied from stays where it is.',
        buttons: ['Cancel', 'Replace'],
        defaultId: 0,
        cancelId: 0,
      })
      return answer === 1
    },
    async pickGgufFile(folder) {
      // Files that came by a link lie there, others somewhere in the person's home.
      const linked = path.join(folder, 'swarm')
      // The check has to come before choose, which creates the folder that it gets. Without it, an
      // empty swarm folder would appear and the dialog would never begin in the home folder.
      return first(await choose('Import Local GGUF Checkpoint', gguf, existsSync(linked) ? linked : homedir()))
    },
    pickTorrentFile: async () => first(await choose('Select BitTorrent Metainfo (.torrent)', torrent)),
    pickPublishFiles: (folder) => choose('Select Local Model Weights to Publish', anyModel, folder, true),
    revealDir: revealInFileManager,
    // A missing file ends the && early: the answer is false and openPath isn't called.
    openFile: async (file) => existsSync(file) && (await desktopShell.files.openPath(file)) === '',
  }
}
