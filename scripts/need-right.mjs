// Plain JavaScript, because an older Node reads it, too.
import { accessSync, constants } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))

/** Ends this process with a message where it may not change a folder of the project, as after `sudo npm start`. */
export function needRightTo(folder) {
  try {
    accessSync(folder, constants.W_OK)
  } catch (error) {
    if (error.code === 'ENOENT') return needRightTo(path.dirname(folder))
    console.error(`You may not write into ${folder}. To make the project yours:\n  sudo chown -R "$(id -un)" '${root}'`)
    process.exit(1)
  }
}
