import { open } from 'node:fs/promises'

/**
 * Has the system write a file to the disk now, in the background. It may otherwise wait for half a minute, and a power cut
 * leaves the file empty.
 */
export async function writeOut(path: string): Promise<void> {
  try {
    // Windows does it only for those who may write.
    const file = await open(path, process.platform === 'win32' ? 'r+' : 'r')
    await file.sync().finally(() => file.close())
  } catch {
    // It is gone again, or its drive can't do it.
  }
}

const waiting = new Set<string>()
let last = Promise.resolve()

/**
 * The same for files of people: one after the other, or hundreds of them would hold up all that needs the disk. Not on
 * Windows, where nobody could replace a file meanwhile.
 */
export function writeOutInTurn(path: string): void {
  if (waiting.has(path) || process.platform === 'win32') return
  waiting.add(path)
  last = last.then(() => {
    waiting.delete(path)
    return writeOut(path)
  })
}
