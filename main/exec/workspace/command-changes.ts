import { sessionState } from '../../base/session-state.ts'

/** What a command has done to the project, as "Undo" finds it. Filled when the command has ended. */
export interface CommandChanges {
  /**
   * Files that it has changed or made: absolute paths behind all links. Without what is built, what git ignores and what git
   * itself has put there.
   */
  files: readonly string[]
  /** Git stands elsewhere: at another commit or branch, or with other stashes. */
  hasMovedGit: boolean
}

const running = sessionState(() => new Map<string, CommandChanges>())

/** To be called when a command begins. */
export function watchChanges(sessionId: string, command: string): CommandChanges {
  const changes: CommandChanges = { files: [], hasMovedGit: false }
  running.of(sessionId).set(command, changes)
  return changes
}

/** For the end of its call. */
export function takeChanges(sessionId: string, command: string): CommandChanges | undefined {
  const commands = running.peek(sessionId)
  const changes = commands?.get(command)
  commands?.delete(command)
  return changes
}
