import { hash } from 'node:crypto'
import type { TrackedCommand, TrackedFile } from '../core/harness-session.ts'
import { isWritingShellCommand } from '../core/tool-calls.ts'
import { fingerprintInReach } from '../core/tracked-files.ts'

const reportedCommands = 10

/** Commands whose answer doesn't depend on the files that the agent edits, or that are quickly run again. */
const lookingCommands = [
  /^(gcloud|gsutil|ssh) /,
  /^kubectl (get|describe|logs)\b/,
  /^aws .*(?<=\s)(describe|list|get)-/,
  /^(ls|wc|cat|head|tail|pwd|uname|sysctl|sw_vers|df|du|ps|which|env)(?=\s|$)/,
  /^git (status|log|diff|show|branch|rev-parse)(?=\s|$)/,
]

/**
 * What of the agent's knowledge is still true: which files have changed since it saw them, and which results of commands
 * no longer hold.
 */
export async function buildMemTraceReport(
  files: Iterable<TrackedFile>,
  commands: readonly TrackedCommand[],
  editEpoch: number,
): Promise<{ readonly report: string; readonly driftCount: number }> {
  const tracked = [...files]
  if (tracked.length === 0 && commands.length === 0) return { report: '', driftCount: 0 }
  const places = await Promise.all(tracked.map(placeNow))
  const of = (state: (typeof places)[number]) => tracked.filter((_, index) => places[index] === state)
  const [stale, edited, aligned] = [of('stale'), of('edited'), of('aligned')]
  const repoHash = await fingerprintEditedFiles(tracked)
  // Of files that the agent has edited `repoHash` tells: a command may change them, too.
  const isWorkspaceAsIn = (command: TrackedCommand) =>
    stale.every((file) => file.edited) && command.editEpoch === editEpoch && command.repoHash === repoHash

  const lines = [
    '[MemTrace Live State-Consistency Report — validated against current workspace]',
    ...stale.map(
      ({ relPath }) => `- FILE STALE / MODIFIED ON DISK (MUST RE-READ before trusting old values): ${relPath}`,
    ),
    ...edited.map(({ relPath }) => `- FILE EDITED & ALIGNED ON DISK (DONE — do not redo): ${relPath}`),
    ...aligned.map(({ relPath }) => `- FILE ALIGNED (unchanged since read): ${relPath}`),
    ...commands.slice(-reportedCommands).map((run) => {
      const exit = run.exitOk ? 'OK' : 'ERR'
      const command = `\`${run.command}\``
      if (isReadOnlyExternalCommand(run.command)) return `- CMD RECORDED (external/read-only, exit=${exit}): ${command}`
      if (isWorkspaceAsIn(run)) return `- CMD VALID (workspace unchanged, exit=${exit}): ${command}`
      return `- CMD SUPERSEDED / INVALIDATED (workspace changed after run — MUST RE-RUN before claiming pass): ${command} (prior exit=${exit})`
    }),
  ]
  return { report: lines.join('\n'), driftCount: stale.length }
}

async function placeNow(file: TrackedFile): Promise<'stale' | 'edited' | 'aligned'> {
  const { exists, diskHash } = await fingerprintInReach(file.absPath)
  if (exists !== file.existsAtLastTouch || diskHash !== file.leftHash) return 'stale'
  return file.edited ? 'edited' : 'aligned'
}

/** Names the state of all files that the agent has edited: 16 hex digits. */
export async function fingerprintEditedFiles(files: Iterable<TrackedFile>): Promise<string> {
  const edited = [...files].filter((file) => file.edited).sort((a, b) => (a.relPath < b.relPath ? -1 : 1))
  const lines = await Promise.all(
    edited.map(async ({ absPath, relPath }) => {
      const { exists, diskHash } = await fingerprintInReach(absPath)
      return `${relPath}|${exists ? 1 : 0}|${diskHash}\n`
    }),
  )
  return hash('sha256', lines.join('')).slice(0, 16)
}

export function isReadOnlyExternalCommand(command: string): boolean {
  const plain = command.trim().toLowerCase()
  return !isWritingShellCommand(plain) && lookingCommands.some((pattern) => pattern.test(plain))
}
