import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, describe, expect, test, vi } from 'vitest'
import { augmentPath, probeLoginShellEnv } from './login-shell-env.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-login-'))
afterAll(() => rmSync(folder, { recursive: true }))
afterEach(() => vi.unstubAllEnvs())

/** A login shell that runs this script; its first argument is the mode. */
function shellOf(script: string): string {
  const file = path.join(folder, `shell-${crypto.randomUUID()}`)
  writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  return file
}

describe('asking the login shell', () => {
  test.for([
    ['one that greets first', `echo Welcome; env -i -0 AAA=first TOOLS='a=b\nc'`],
    ['one that sets up only what is typed into', `[ "$1" = -il ] && env -i -0 AAA=first TOOLS='a=b\nc'`],
    ['one that leaves something running', `sleep 2 & env -i -0 AAA=first TOOLS='a=b\nc'`],
  ])('%s', async ([, script = '']) => {
    expect(await probeLoginShellEnv(shellOf(script), 1000)).toEqual({ TOOLS: 'a=b\nc', AAA: 'first' })
  })

  test.for([
    ['one that fails', 'env -0; exit 1'],
    ['one that hangs', 'exec sleep 30'],
  ])('%s tells nothing', async ([, script = '']) => {
    expect(await probeLoginShellEnv(shellOf(script), 200)).toBeNull()
  })

  test('one that still works when the program quits ends with it', async () => {
    const file = path.join(folder, 'pid')
    const module = new URL('./login-shell-env.ts', import.meta.url).href
    const program = `import { probeLoginShellEnv } from '${module}'
      import { existsSync } from 'node:fs'
      void probeLoginShellEnv('${shellOf(`echo $$ > ${file}.new; mv ${file}.new ${file}; exec sleep 30`)}')
      setInterval(() => existsSync('${file}') && process.exit(), 10)`
    execFileSync(process.execPath, ['--input-type=module', '-e', program])
    const shell = Number(readFileSync(file, 'utf8'))
    await vi.waitFor(() => expect(() => process.kill(shell, 0)).toThrow())
  })

  test('a missing one tells nothing', async () => {
    expect(await probeLoginShellEnv('/no/such/shell')).toBeNull()
  })
})

/** The environment is found once for a process, so each case loads the module anew. */
async function resolved(env: Record<string, string>) {
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  vi.resetModules()
  const { resolveLoginShellEnv, snapshotProcessEnv } = await import('./login-shell-env.ts')
  const found = await resolveLoginShellEnv()
  expect(snapshotProcessEnv()).toBe(found)
  return found
}

test("the shell's folders come first, the process's own values win", async () => {
  const SHELL = shellOf('PATH=/opt/mine:/usr/bin LANGUAGE=shell ONLY=shell env -0')
  const env = await resolved({ SHELL, PATH: '/usr/bin:/own', LANGUAGE: 'own' })
  expect(env).toMatchObject({ LANGUAGE: 'own', ONLY: 'shell', PATH: augmentPath('/opt/mine:/usr/bin:/own') })
  expect(process.env.PATH).toBe(env.PATH)
  expect(env.PATH).toMatch(/^\/opt\/mine:\/usr\/bin:\/own:.*\/\.vantrel\/bin:/)
})

test('without an answer the process keeps its PATH', async () => {
  const env = await resolved({ SHELL: '/no/such/shell', PATH: '/usr/bin' })
  expect(env.PATH).toBe(augmentPath('/usr/bin'))
  expect(process.env.PATH).toBe('/usr/bin')
})
