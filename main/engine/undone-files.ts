import type { SessionInfo } from '#platform/engine/index.ts'
import type { HostConversation } from './context.ts'

const filesUndone = 'The user has undone what your last turn did to files: they are as they were before it.'

/** The model still reads that it has changed them. Without `undone` it has, as far as the person is concerned. */
export function noteUndone({ notes }: Pick<HostConversation, 'notes'>, undone: SessionInfo['undone']): void {
  const told = notes.findIndex((note) => note.startsWith(filesUndone))
  if (told >= 0) notes.splice(told, 1)
  if (!undone) return
  const { skippedFiles } = undone
  const others =
    skippedFiles.length > 0 ? ` Not these, which somebody has changed since: ${skippedFiles.join(', ')}` : ''
  notes.push(filesUndone + others)
}
