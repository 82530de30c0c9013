/*
 * Checks the search for Git's own bash with empty files in a temporary folder, so it needs neither
 * Windows nor Git; relative entries of `PATH` must be skipped.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { gitBash } from './processes.ts'

test('on Windows, bash is the one that lies beside Git', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'git-bash-'))
  const at = (...names: string[]) => join(folder, ...names)
  const files = [at('Git', 'bin', 'bash.exe'), at('Git', 'cmd', 'git.exe'), at('Git', 'mingw64', 'bin', 'git.exe')]
  for (const file of [...files, at('msys', 'usr', 'bin', 'git.exe'), at('msys', 'usr', 'bin', 'bash.exe')]) {
    await mkdir(dirname(file), { recursive: true })
    await writeFile(file, '')
  }
  const [bash, ...git] = files
  for (const path of git.map(dirname)) expect(gitBash({ PATH: ['relative', path].join(delimiter) })).toBe(bash)
  // From `msys/usr/bin` the search goes up to `usr`, which is left out, and to `msys`, which has
  // no `bin/bash.exe`.
  expect(gitBash({ PATH: at('msys', 'usr', 'bin') })).toBeUndefined()
  expect(gitBash({ ProgramFiles: at() })).toBe(bash)
  await rm(folder, { recursive: true })
})
