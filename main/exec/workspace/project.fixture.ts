/*
 * Gives a test a temporary folder with real files and git, and turns what `unsavedFiles` and
 * `changedSince` find there into short texts that are easy to compare. The helpers share this
 * folder and name files relative to it, with forward slashes. `project` has to be called while a
 * test runs, since it registers the removal of the folder with that test.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import { slashed } from '#platform/engine/index.ts'
import { changedSince } from './changed-since.ts'
import { unsavedFiles } from './unsaved-files.ts'

/** On a busy machine git may take longer than a command waits for it. */
const patienceMs = 60_000

/** A folder that goes with the test, and what can be seen and done there. */
export async function project() {
  // On macOS the temporary folder is reached by a link, while git reports real paths; relative
  // names would not fit together.
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-unsaved-')))
  onTestFinished(() => rm(folder, { recursive: true }))
  const write = async (files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) {
      await mkdir(path.dirname(path.join(folder, name)), { recursive: true })
      await writeFile(path.join(folder, name), text)
    }
  }
  const git = (...args: string[]) => {
    // Commits need a name and an address, which the machine may lack, and git by default refuses
    // to add a submodule from a local path.
    const settings = ['-c', 'user.name=A', '-c', 'user.email=a@b.example', '-c', 'protocol.file.allow=always']
    return execFileSync('git', [...settings, ...args], { cwd: folder, stdio: 'pipe', encoding: 'utf8' })
  }
  const look = async () => {
    const { files, isWhole, leftOut } = await unsavedFiles(folder, patienceMs)
    const seen = (file: string) => slashed(path.relative(folder, file))
    return { isWhole, leftOut: leftOut.map(seen), files: [...files].map(([file, kind]) => `${kind} ${seen(file)}`) }
  }
  /** What has changed since, with what it held before. */
  const findAfter = async (change: () => unknown) => {
    const before = await unsavedFiles(folder, patienceMs)
    await change()
    const found = await changedSince(before, await unsavedFiles(folder, patienceMs))
    // Earlier content becomes its text, so an empty file gives an empty string; a word such as
    // `not covered` stays as it is, and nothing at all becomes `new`.
    return Object.fromEntries(
      found.map((file) => [
        slashed(path.relative(folder, file.path)),
        typeof file.before === 'object' ? Buffer.from(file.before.data).toString() : (file.before ?? 'new'),
      ]),
    )
  }
  return { findAfter, folder, git, look, write }
}

/**
 * `many('a', 2)` gives the empty files `a/0` and `a/1`.
 */
export const many = (folder: string, count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`${folder}/${index}`, '']))
