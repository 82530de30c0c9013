import { isUtf8 } from 'node:buffer'
import { Effect, Semaphore } from 'effect'
import { decodeToRead } from '#platform/engine/tools/text-encoding.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { runGit } from '../../base/git/git.ts'
import { linesOf, readSmallText } from './workspace-file.ts'
import { resolveWorkspacePath } from './workspace-path.ts'

export interface GitFileDiff {
  readonly ok: boolean
  readonly path: string
  readonly patch: string
  readonly truncated: boolean
  readonly error?: string
}

const longestPatch = 180_000
/** Of a character. */
const mostBytes = 4
/** A page asks for the diffs of all changed files at once. */
const gate = Semaphore.makeUnsafe(6)
/** Whatever the person has set for diffs in a terminal. */
const asPatch = ['--no-color', '--no-ext-diff']

/**
 * How a file differs from its last commit. `working` shows what isn't staged; without such changes the staged ones, and
 * all of a file that git doesn't know yet; when it's known to be such a file, git isn't asked.
 */
export async function readGitFileDiff(
  folder: string,
  file: string,
  mode: 'working' | 'staged' = 'working',
  isUntracked = false,
): Promise<GitFileDiff> {
  if (!file.trim()) return { ok: false, path: file, patch: '', truncated: false, error: 'Empty file path.' }
  const isNew = isUntracked && mode === 'working'
  const reading = Effect.promise(() => (isNew ? patchOfNewFile(folder, file) : readPatch(folder, file, mode)))
  const patch = await Effect.runPromise(gate.withPermits(1)(reading))
  const truncated = patch.length > longestPatch
  return {
    ok: true,
    path: file,
    patch: truncated ? `${patch.slice(0, longestPatch)}\n... (diff truncated)` : patch,
    truncated,
  }
}

async function readPatch(folder: string, file: string, mode: 'working' | 'staged'): Promise<string> {
  const ask = async (...args: string[]) => {
    return textOf((await runGit(folder, ['--literal-pathspecs', ...args, '--', file])).stdoutBytes)
  }
  const readStaged = () => ask('diff', '--cached', ...asPatch)
  if (mode === 'staged') return readStaged()
  const working = await ask('diff', ...asPatch)
  if (working.trim()) return working
  const staged = await readStaged()
  if (staged.trim()) return staged
  const isKnown = (await ask('ls-files')) !== ''
  return isKnown ? '' : patchOfNewFile(folder, file)
}

/** Of a file that was just converted, the old lines are written otherwise than the new ones. */
function textOf(patch: Uint8Array): string {
  if (isUtf8(patch)) return Buffer.from(patch).toString()
  const bytes = Buffer.from(patch.subarray(0, longestPatch * mostBytes))
  const lines = bytes.toString('latin1').split('\n')
  const sides = Map.groupBy(lines, (line) => line.startsWith('-'))
  const written = [true, false].map((isOld) => Buffer.from(sides.get(isOld)?.join('\n') ?? '', 'latin1'))
  if (isUtf8(written[0]!) === isUtf8(written[1]!)) return decodeToRead(bytes)
  const [old, others] = written.map((side) => decodeToRead(side).split('\n').values())
  return lines.map((line) => (line.startsWith('-') ? old! : others!).next().value).join('\n')
}

async function patchOfNewFile(folder: string, file: string): Promise<string> {
  try {
    const found = await resolveWorkspacePath(folder, file)
    const text = found && (await readSmallText(found.absPath))
    if (text === undefined) return ''
    const lines = linesOf(text)
    return [
      `diff --git a/${file} b/${file}`,
      'new file mode 100644',
      '--- /dev/null',
      `+++ b/${file}`,
      ...(lines.length > 0 ? [`@@ -0,0 +1,${lines.length} @@`] : []),
      ...lines.map((line) => `+${line}`),
    ].join('\n')
  } catch (error) {
    logNonFatalError('desktop/git', error, 'read-untracked-diff')
    return ''
  }
}
