import { copyFile, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { GitResult } from '../../base/git/git.ts'
import type { FileOperationLockManager } from '../../exec/workspace/file-locks.ts'
import { longestList, runQuarantineGit } from '../core/quarantine.ts'

const apply = ['apply', '--whitespace=nowarn']
const changedFiles = ['diff-files', '--name-only', '-z', '--ignore-submodules']
const patchedFiles = ['apply', '--numstat', '-z']
const takeFiles = ['update-index', '--remove', '-z', '--stdin']
/** Called before files change. Gives what is to be called after it. */
export type KeepFiles = () => Promise<() => Promise<void>>

/** Whoever waits for all files holds up everybody behind, and a write may wait for the person's answer. */
const longestWaitMs = 30_000

/**
 * Brings a patch into a checkout, also into files with changes that aren't committed, while nobody else writes there. What
 * the person has staged stays as it is. Gives the reason when it doesn't fit; then nothing has changed.
 */
export async function landPatch(
  checkout: string,
  patch: Uint8Array,
  locks: Pick<FileOperationLockManager, 'acquireExclusiveLock'>,
  { keep, signal }: { readonly keep?: KeepFiles; readonly signal?: AbortSignal } = {},
): Promise<string | undefined> {
  const timeUp = AbortSignal.timeout(longestWaitMs)
  const release = await locks
    .acquireExclusiveLock(signal ? AbortSignal.any([signal, timeUp]) : timeUp)
    .catch((error: unknown) => {
      if (signal?.aborted || !timeUp.aborted) throw error
    })
  if (!release) return 'Another agent is still writing, or waits for an answer before it does'
  let noteChanges: Awaited<ReturnType<KeepFiles>> | undefined
  try {
    noteChanges = await keep?.()
    const fits = await runQuarantineGit(checkout, [...apply, '--check'], { input: patch })
    if (!fits.ok) return await mergePatch(checkout, patch, fits)
    return reasonOf(await runQuarantineGit(checkout, apply, { input: patch }))
  } finally {
    await Promise.resolve(noteChanges?.()).finally(release)
  }
}

/** For files that somebody has changed since. Merging needs an index, which is a copy here; without git there is none. */
async function mergePatch(checkout: string, patch: Uint8Array, tried: GitResult): Promise<string | undefined> {
  const found = await runQuarantineGit(checkout, ['rev-parse', '--path-format=absolute', '--git-path', 'index'])
  if (!found.ok) return reasonOf(tried)
  const scratch = await mkdtemp(path.join(tmpdir(), 'vantrel-landing-'))
  try {
    const index = path.join(scratch, 'index')
    await copyFile(found.stdout.trimEnd(), index)
    const env = { GIT_INDEX_FILE: index, LC_ALL: 'C' }
    // What isn't staged, git would take from the index: a file that somebody has deleted would come back.
    const changed = await runQuarantineGit(checkout, changedFiles, { env, maxOutputBytes: longestList })
    const patched = await runQuarantineGit(checkout, patchedFiles, { input: patch, maxOutputBytes: longestList })
    const names = new Set(namesIn(patched).map((counted) => counted.split('\t').at(-1)))
    // Each is copied into the repository, and the others may be huge.
    const list = namesIn(changed).filter((name) => names.has(name))
    const input = Buffer.from(list.join('\0'), 'latin1')
    const told = await runQuarantineGit(checkout, takeFiles, { env, input })
    const failed = [changed, patched, told].find(({ ok }) => !ok)
    if (failed) return reasonOf(failed)
    const options = { input: patch, env }
    const merges = await runQuarantineGit(checkout, [...apply, '--3way', '--check'], options)
    // For git that is a success, and it would write them into the files.
    if (merges.stderr.includes('with conflicts')) return conflict(merges.stderr)
    return reasonOf(merges) ?? reasonOf(await runQuarantineGit(checkout, [...apply, '--3way'], options))
  } finally {
    await rm(scratch, { recursive: true, force: true })
  }
}

/** They may be in any encoding. */
const namesIn = ({ stdoutBytes }: GitResult) => Buffer.from(stdoutBytes).toString('latin1').split('\0').filter(Boolean)

const reasonOf = ({ ok, stderr }: { readonly ok: boolean; readonly stderr: string }) =>
  ok ? undefined : conflict(stderr)

const conflict = (said: string) => `git apply --3way reported a conflict (${said.trim() || 'git apply failed'})`
