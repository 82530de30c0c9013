import { execFile } from 'node:child_process'
import { stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { quoteForPosixShell } from '../../base/processes/quote-for-posix-shell.ts'
import { isInside } from '../workspace/paths.ts'
import type { SandboxBackend, SandboxRules } from './sandbox-rules.ts'

const usualPrograms = ['/usr/bin/bwrap', '/bin/bwrap', '/usr/local/bin/bwrap', 'bwrap']
/** On a busy computer a start may take long. */
const trialLimit = 30_000

/**
 * Everything can be read, nothing written. Root needs the first line: with its rights, or by way of processes outside, a
 * command could open the rest again.
 */
const closedComputer = [
  ...['--unshare-user-try', '--cap-drop', 'ALL'],
  ...['--die-with-parent', '--ro-bind', '/', '/', '--dev', '/dev', '--proc', '/proc'],
]

/** The sandbox of Linux. Fails with "ENOENT" when it isn't there, and otherwise when the system doesn't let it work. */
export async function bubblewrap(programs: readonly string[] = usualPrograms): Promise<SandboxBackend> {
  const attempts = programs.map(async (program) => {
    await promisify(execFile)(program, [...closedComputer, '--', '/bin/sh', '-c', ':'], { timeout: trialLimit })
    return program
  })
  const program = await Promise.any(attempts).catch(({ errors }: AggregateError) => {
    const failed = errors.find(({ code }) => code !== 'ENOENT')
    throw failed ? new Error(failed.stderr.trim() || failed.message) : errors[0]
  })
  return {
    name: 'linux_bwrap',
    async prepare({ file, rules, cwd, realShell }) {
      const words = [program, ...(await buildBwrapArguments(rules, cwd)), '--', realShell]
      const runner = `#!/bin/sh\nexec ${words.map(quoteForPosixShell).join(' ')} "$@"\n`
      await writeFile(`${file}-bwrap.sh`, runner, { mode: 0o755 })
      return { VX_SANDBOX_BWRAP_RUNNER: `${file}-bwrap.sh` }
    },
  }
}

/** The rules as bubblewrap takes them: one mount over another. */
export async function buildBwrapArguments(rules: SandboxRules, cwd: string): Promise<readonly string[]> {
  const hidden = await existing(rules.hidden, true)
  const writable = await existing(rules.writable, true)
  const readOnly = await existing([...rules.readOnlyFolders, ...rules.readOnlyFiles])
  const hiddenFiles = await existing(rules.hiddenFiles)
  const layers = [
    ...hidden.map((folder) => ({ folder, isWritable: false })),
    ...writable.map((folder) => ({ folder, isWritable: true })),
  ].sort((a, b) => a.folder.length - b.folder.length)
  const isWritable = (file: string) => layers.findLast(({ folder }) => isInside(folder, file))?.isWritable
  // Elsewhere they can't be written anyway, and what is hidden would show again.
  const exposed = readOnly.filter(isWritable)
  // Only what is mounted itself can't be moved away, to put something else in its place.
  const around = new Set(exposed.flatMap(foldersAround).filter(isWritable))
  const mounts = [
    ...hidden.map((folder) => ['--tmpfs', folder]),
    ...[...around.union(new Set(writable))].map((folder) => ['--bind', folder, folder]),
  ] as const
  return [
    ...closedComputer,
    // Outer folders first, or they would cover the inner ones.
    ...mounts.toSorted(([, a = ''], [, b = '']) => a.length - b.length).flat(),
    ...exposed.flatMap((file) => ['--ro-bind', file, file]),
    ...hiddenFiles
      .filter((file) => !hidden.some((folder) => isInside(folder, file)))
      .flatMap((file) => ['--ro-bind', '/dev/null', file]),
    // What a command wrote there would vanish with it.
    ...hidden.filter((folder) => !writable.includes(folder)).flatMap((folder) => ['--remount-ro', folder]),
    // Else it would run in another folder if this one is hidden.
    ...['--chdir', cwd],
  ]
}

function foldersAround(file: string): readonly string[] {
  const folder = path.dirname(file)
  return folder === file ? [] : [folder, ...foldersAround(folder)]
}

async function existing(files: readonly string[], asFolder = false): Promise<readonly string[]> {
  const stats = await Promise.all(files.map((file) => stat(file).catch(() => undefined)))
  return files.filter((_, index) => (asFolder ? stats[index]?.isDirectory() : stats[index]))
}
