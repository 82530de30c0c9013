/*
 * Puts small `sh` scripts in the place of the person's login shell and runs them as real
 * processes. The first group calls the probe directly with short limits; the later cases go
 * through the whole search, which also changes this process's PATH and remembers its result.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, describe, expect, test, vi } from 'vitest'
import { augmentPath, probeLoginShellEnv } from './login-shell-env.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-login-'))
afterAll(() => rmSync(folder, { recursive: true }))
// `resolved` stubs PATH, so this also takes back what the search has written into it.
afterEach(() => vi.unstubAllEnvs())

/** A login shell that runs this script; its first argument is the mode. */
function shellOf(script: string): string {
  const file = path.join(folder, `shell-${crypto.randomUUID()}`)
  writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  return file
}

describe('asking the login shell', () => {
  // Each script must lead to the same two variables, though both modes run at once. The answer to
  // `-il` wins when it has variables, so `AAA=less` is passed over; when that mode fails, `-l` is
  // used. The line break in `TOOLS` shows that values are split at null characters and not at
  // lines.
  test.for([
    ['one that greets first', `echo Welcome; env -i -0 AAA=first TOOLS='a=b\nc'`],
    [
      'one that sets up more for people who type',
      `[ "$1" = -il ] || exec env -i -0 AAA=less; env -i -0 AAA=first TOOLS='a=b\nc'`,
    ],
    ['one that fails for them', `[ "$1" = -l ] && env -i -0 AAA=first TOOLS='a=b\nc'`],
    ['one that sets a key of the program', `env -i -0 EXA_API_KEY=secret AAA=first TOOLS='a=b\nc'`],
    ['one that leaves something running', `sleep 2 & env -i -0 AAA=first TOOLS='a=b\nc'`],
  ])('%s', async ([, script = '']) => {
    // The limit is shorter than the `sleep 2` that holds the output open. By then the shell itself
    // has ended with 0, so what it printed still counts.
    expect(await probeLoginShellEnv(shellOf(script), 1000)).toEqual({ TOOLS: 'a=b\nc', AAA: 'first' })
  })

  // The first prints a full environment, but its exit code of 1 discards it. The second is killed
  // at the limit.
  test.for([
    ['one that fails', 'env -0; exit 1'],
    ['one that hangs', 'exec sleep 30'],
  ])('%s tells nothing', async ([, script = '']) => {
    expect(await probeLoginShellEnv(shellOf(script), 200)).toBeNull()
  })

  test('one that still works when the program quits ends with it', async () => {
    // The script writes its number to another name and renames it, so the program can't find a
    // half-written file. `exec` keeps the number, so it is also that of the `sleep`.
    const file = path.join(folder, 'pid')
    const module = new URL('./login-shell-env.ts', import.meta.url).href
    const program = `import { probeLoginShellEnv } from '${module}'
      import { existsSync } from 'node:fs'
      void probeLoginShellEnv('${shellOf(`echo $$ > ${file}.new; mv ${file}.new ${file}; exec sleep 30`)}')
      setInterval(() => existsSync('${file}') && process.exit(), 10)`
    execFileSync(process.execPath, ['--input-type=module', '-e', program])
    const shell = Number(readFileSync(file, 'utf8'))
    // Signal 0 only asks whether the process exists, and throws once it is gone, which may take a
    // moment after the kill.
    await vi.waitFor(() => expect(() => process.kill(shell, 0)).toThrow())
  })

  test('a missing one tells nothing', async () => {
    expect(await probeLoginShellEnv('/no/such/shell')).toBeNull()
  })
})

/** The environment is found once for a process, so each case loads the module anew. */
async function resolved(env: Record<string, string>) {
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  // The stubs have to be set before the search begins, because it reads `SHELL` and `PATH` only
  // once.
  vi.resetModules()
  const { resolveLoginShellEnv, snapshotProcessEnv } = await import('./login-shell-env.ts')
  const found = await resolveLoginShellEnv()
  expect(snapshotProcessEnv()).toBe(found)
  return found
}

/** As many tools do: a folder that is there already keeps its place. */
const startScript = `case "$PATH" in */opt/node*) ;; *) PATH="/opt/node:$PATH" ;; esac`

// The shell starts with the system folders instead of this PATH, so its script puts `/opt/node`
// first even where the terminal had it in the middle. Only the venv, which the shell doesn't know,
// stays before it.
test.for([
  ['from the menu', '/usr/bin:/bin', /^\/opt\/node:\/usr\/local\/sbin:/],
  ['from a terminal', '/usr/bin:/opt/node:/bin', /^\/opt\/node:\/usr\/local\/sbin:/],
  ['from one with an active venv', '/work/.venv/bin:/opt/node:/usr/bin', /^\/work\/\.venv\/bin:\/opt\/node:\/usr/],
] as const)("%s, tools are found in the order of the person's shell", async ([, PATH, expected]) => {
  // `LANGUAGE` is set on both sides and the process's own value wins; `ONLY` comes from the shell
  // alone.
  const SHELL = shellOf(`${startScript}; LANGUAGE=shell ONLY=shell env -0`)
  const env = await resolved({ SHELL, PATH, LANGUAGE: 'own' })
  expect(env).toMatchObject({ LANGUAGE: 'own', ONLY: 'shell', PATH: expect.stringMatching(expected) })
  expect(env.PATH).toMatch(/:\/snap\/bin:.*\/\.vantrel\/bin:/)
  expect(process.env.PATH).toBe(env.PATH)
})

test('commands get more of it only where that can be no key', async () => {
  // `GOPATH` loses its empty last part, and `GOPRIVATE` passes by name. `TOKEN` is no absolute
  // path, `GONE` doesn't exist, and `PWD` is left out although its folder does.
  const more = `JAVA_HOME='${folder}' GOPATH='${folder}:/usr:' GOPRIVATE=git.example/* TOKEN=abc GONE=/no/such/folder PWD='${folder}'`
  vi.stubEnv('SHELL', shellOf(`exec env -i -0 ${more}`))
  vi.resetModules()
  const { loginVariables, resolveLoginShellEnv } = await import('./login-shell-env.ts')
  expect(loginVariables()).toEqual({})
  await resolveLoginShellEnv()
  expect(loginVariables()).toEqual({ JAVA_HOME: folder, GOPATH: `${folder}:/usr`, GOPRIVATE: 'git.example/*' })
})

test('without an answer the process keeps its PATH', async () => {
  const env = await resolved({ SHELL: '/no/such/shell', PATH: '/usr/bin' })
  expect(env.PATH).toBe(augmentPath('/usr/bin'))
  // Only the returned environment gets the tool folders here; the process's own PATH is written
  // only after an answer.
  expect(process.env.PATH).toBe('/usr/bin')
})
