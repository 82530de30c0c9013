import { type UnsavedFiles, unsavedFiles } from './unsaved-files.ts'

type When = 'before' | 'after'

/** Long enough for one call, but not for a person who answers a question before it. */
const freshMs = 1000

const looks = new Map<string, Promise<UnsavedFiles>>()
const keyOf = (when: When, folder: string, command: string) => `${when} ${folder}\0${command}`

/** Looks at a folder before or after a command. Of the two that want to know, the second takes over what the first has seen. */
export function lookForBoth(when: When, folder: string, command: string): Promise<UnsavedFiles> {
  const key = keyOf(when, folder, command)
  const known = looks.get(key)
  if (looks.delete(key) && known) return known
  const look = unsavedFiles(folder)
  looks.set(key, look)
  void look.then(() => setTimeout(() => looks.get(key) === look && looks.delete(key), freshMs).unref())
  return look
}

/** To be called when a command starts: "Undo" may have come since an earlier one left its looks. */
export function forgetLooks(folder: string, command: string): void {
  looks.delete(keyOf('before', folder, command))
  looks.delete(keyOf('after', folder, command))
}
