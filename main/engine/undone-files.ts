import type { SessionInfo } from '#platform/engine/index.ts'
import type { HostConversation } from './context.ts'

const filesUndone = 'The user has undone what your last turn did to files: they are as they were before it.'

const mostNamed = 20

/** The model still reads that it has changed them. Without `undone` it has, as far as the person is concerned. */
export function noteUndone({ notes }: Pick<HostConversation, 'notes'>, undone: SessionInfo['undone']): void {
  const told = notes.findIndex((note) => note.startsWith(filesUndone))
  if (told >= 0) notes.splice(told, 1)
  if (!undone) return
  const left = [...undone.skippedFiles, ...undone.unclearFiles]
  const more = left.length > mostNamed ? ` and ${left.length - mostNamed} more` : ''
  const names = left.slice(0, mostNamed).join(', ') + more
  notes.push(names ? `${filesUndone} Not undone: ${names}` : filesUndone)
}
