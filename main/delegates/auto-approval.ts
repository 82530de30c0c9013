import path from 'node:path'
import { isReadOnlyCommand } from '../exec/sandbox/read-only-command.ts'
import { isInside, realPathOf } from '../exec/workspace/paths.ts'

/** A tool call for which an outside agent asks permission. */
export interface DelegateToolCall {
  /** What the agent calls it: a tool's name or a title for people. */
  readonly toolOrTitle: string
  /** Empty when it runs none. */
  readonly commandText: string
  /** What it touches; relative ones count from the worktree. */
  readonly filePaths: readonly string[]
  /** The copy of the project that the agent is confined to. */
  readonly worktreeRoot: string
  /** The agent itself warns of it. */
  readonly hasSecurityWarning: boolean
  readonly readOnlyMode: boolean
}

/** What may stand between `git` and what it is to do, as in `git -C . push`. */
const gitOptions = String.raw`(?:-c \S+ |-(?!c )\S+ )*`

/** Where a command can begin, also one that another shell gets: `sh -c 'git push'`. Some are called by their full path. */
const start = String.raw`(?:^|[;&|\s'"\`(])(?:/(?:\w+/)*bin/)?`

/** Can't be undone, or reach beyond the copy. */
const critical = [
  /git push/,
  /gh (?:pr|issue|release)\s+(?:create|comment|close|merge)/,
  /npm publish/,
  /rm\s+(?:\S+\s+)*-[a-z]*(?:r[a-z]*f|f[a-z]*r)/,
  /git reset --hard/,
  /git clean\s+(?:\S+\s+)*-[a-z]*f/,
  /sudo/,
  /(?:ssh|scp)\s/,
  /launchctl/,
].map(({ source }) => {
  const words = source.replace(/^git /, `git ${gitOptions}`).replaceAll(' ', '\\s+')
  return new RegExp(start + words, 'i')
})

/** Whether an agent that works in a copy of the project may do something without a person's word. */
export async function isDelegateToolCallAutoApprovable(call: DelegateToolCall): Promise<boolean> {
  const { commandText, filePaths, toolOrTitle, worktreeRoot } = call
  const words = `${toolOrTitle} ${commandText}`.trim()
  if (call.hasSecurityWarning || critical.some((pattern) => pattern.test(words))) return false
  // Of such a call nobody can tell what it does.
  if (!commandText.trim() && filePaths.length === 0) return false
  if (call.readOnlyMode) {
    if (/edit|write|patch|delete/i.test(toolOrTitle)) return false
    if (commandText.trim() && !isReadOnlyCommand(commandText, worktreeRoot)) return false
  }
  const root = await realPathOf(worktreeRoot)
  const files = await Promise.all(filePaths.map((file) => realPathOf(path.resolve(root, file.trim()))))
  return files.every((file) => isInside(root, file))
}
