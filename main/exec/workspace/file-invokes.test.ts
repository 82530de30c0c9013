/*
 * Calls the functions of `fileInvokes` by name and checks their answers against real files.
 * `startWorkspace` makes a temporary folder and a host with fixed answers, of which a test
 * replaces those that it is about. `write` puts files there without going through the calls, and
 * `ask` makes one call. The folder goes when its test has finished, so no test finds the files of
 * another.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type FileHost, fileInvokes } from './file-invokes.ts'

function startWorkspace(changes: Partial<FileHost> = {}) {
  // The temporary folder may lie behind a link, as on macOS. Tests compare whole paths, so they
  // need the real one.
  const activeCwd = realpathSync(mkdtempSync(path.join(tmpdir(), 'vantrel-files-')))
  onTestFinished(() => rmSync(activeCwd, { recursive: true }))
  const git = { isGitRepo: false, cwd: activeCwd, branch: 'main', totalAdditions: 0, totalDeletions: 0, files: [] }
  const host: FileHost = {
    activeCwd,
    prefs: { preferredEditor: 'vscode', selectedModel: 'agent-tavik' },
    authVerified: true,
    localOnlyMode: false,
    applyWorkingDirectory: () => true,
    pickWorkingDirectory: async () => true,
    requestWorkingDirectory: async () => ({ ok: true }),
    windowBus: { lastGitSnapshot: null, refreshGitStatusAndPush: async () => git },
    ...changes,
  }
  const write = (file: string, text = '') => {
    mkdirSync(path.dirname(path.join(activeCwd, file)), { recursive: true })
    writeFileSync(path.join(activeCwd, file), text)
  }
  const invokes = fileInvokes(() => host)
  return { activeCwd, write, ask: (name: string, said: object = {}) => invokes[name]!({ ...said }) }
}

test('lists and finds the files that people work on', async () => {
  const { ask, write } = startWorkspace()
  // The names show the order, folders first and then `a.ts` before `B.ts` whatever the case, and
  // what the list leaves out: `node_modules` and `.DS_Store`.
  for (const file of ['B.ts', 'a.ts', 'src/Deep/a.TS', 'node_modules/x/a.ts', '.DS_Store']) write(file, 'text')
  expect(await ask('ideListDir')).toEqual({
    ok: true,
    relDir: '',
    entries: [
      { name: 'src', relPath: 'src', isDir: true, size: 0 },
      { name: 'a.ts', relPath: 'a.ts', isDir: false, size: 4 },
      { name: 'B.ts', relPath: 'B.ts', isDir: false, size: 4 },
    ],
  })
  expect(await ask('ideListDir', { relDir: '/src' })).toMatchObject({ entries: [{ relPath: 'src/Deep' }] })
  expect(await ask('ideListDir', { relDir: '..' })).toMatchObject({ ok: false, entries: [] })
  const found = async (said: object) => [...((await ask('ideSearchFiles', said)).files as string[])].sort()
  expect(await found({ query: ' A.t ' })).toEqual(['a.ts', 'src/Deep/a.TS'])
  // A limit of 0 still gives one file, and one that is no number doesn't cut the three.
  expect(await found({ limit: 0 })).toHaveLength(1)
  expect(await found({ limit: 'x' })).toHaveLength(3)
  // So many files must neither crowd out the single deep match nor be missing themselves, up to
  // the last one.
  for (let n = 0; n < 2000; n++) write(`.cargo/${n}.ts`, '') // as in many a home folder
  expect(await found({ query: 'deep', limit: 5 })).toEqual(['src/Deep/a.TS'])
  expect(await found({ query: 'cargo/1999' })).toEqual(['.cargo/1999.ts'])
  // The name has a `U` with a combining mark, the query a single small `ü`. They meet only if both
  // the form of the letters and their case are evened out.
  write('main/java/org/example/shop/order/internal/U\u0308bersicht.md')
  expect(await found({ query: '\u00fcbers' })).toHaveLength(1)
})

test('saves a file, which stays what it was otherwise', async () => {
  const { activeCwd, ask, write } = startWorkspace()
  write('run.sh', 'old')
  const file = path.join(activeCwd, 'run.sh')
  // A usual umask would take bits away from a newly made file, so the mode checked below shows
  // that this one was kept.
  chmodSync(file, 0o777)
  // The size counts bytes, two for `ö` and one for the line break. The empty rest behind the break
  // counts as the second line.
  expect(await ask('ideWriteFile', { relPath: 'run.sh', content: 'ö\n' })).toEqual({
    ok: true,
    relPath: 'run.sh',
    size: 3,
    lineCount: 2,
  })
  expect([readFileSync(file, 'utf8'), statSync(file).mode & 0o777]).toEqual(['ö\n', 0o777])
  // Refused are a file that doesn't exist yet, an empty path, one byte more than 2 MiB, and
  // missing content. None of them may touch the old text.
  for (const [relPath, content] of [
    ['new.ts', ''],
    ['', ''],
    ['run.sh', 'x'.repeat(2_097_153)],
    ['run.sh', undefined],
  ]) {
    expect(await ask('ideWriteFile', { relPath, content })).toMatchObject({ ok: false, error: expect.any(String) })
  }
  expect(readFileSync(file, 'utf8')).toBe('ö\n')
})

test.runIf(process.platform === 'linux')('opens files in a program on the search path', async () => {
  const { activeCwd, ask, write } = startWorkspace()
  // Stands in for the editor and writes down its arguments. `/bin/sh` is named in full and `echo`
  // is built in, so it runs with the search path cut down to `bin`.
  write('bin/code', `#!/bin/sh\necho "$@" > "${activeCwd}/opened"`)
  write('a b.ts')
  chmodSync(path.join(activeCwd, 'bin/code'), 0o755)
  vi.stubEnv('PATH', path.join(activeCwd, 'bin'))
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await ask('ideDetectApps')).toMatchObject({ apps: [{ id: 'vscode', name: 'VS Code', kind: 'editor' }] })
  expect(await ask('ideOpenInApp', { relPath: 'a b.ts' })).toEqual({ ok: true })
  // The answer comes once the program has started, which may be before it has written anything.
  await vi.waitFor(() => expect(readFileSync(`${activeCwd}/opened`, 'utf8')).toBe(`${activeCwd}/a b.ts\n`))
  expect(await ask('ideOpenInApp', { appId: 'zed' })).toMatchObject({ ok: false, error: expect.stringMatching(/zed/) })
  expect(await ask('ideOpenInApp', { relPath: '../x' })).toMatchObject({ ok: false })
})

test('switches to a folder, or says why not', async () => {
  // Boils the answer down to one value: error and flag when canceled, else the error, else `ok`.
  const answer = async (changes: Partial<FileHost>, path = '/x') => {
    const { ok, canceled, error } = await startWorkspace(changes).ask('ideSwitchFolder', { path })
    return canceled ? [error, canceled] : (error ?? ok)
  }
  const refused = (reason: string) => ({ requestWorkingDirectory: async () => ({ ok: false, reason }) as const })
  expect(await answer({})).toBe(true)
  expect(await answer({}, ' ')).toBe('Folder path is required.')
  expect(await answer(refused('invalid'))).toBe('Folder does not exist.')
  expect(await answer(refused('busy'))).toBe('Could not switch workspace folder.')
  expect(await answer(refused('canceled'))).toEqual(['Workspace switch canceled.', true])

  // The spy shows that without a sign-in the picker doesn't even open.
  const pickWorkingDirectory = vi.fn(async () => true)
  const prefs = { preferredEditor: '', selectedModel: 'google/gemini-4-neon' }
  expect(await answer({ authVerified: false, prefs })).toBe('Authentication required.')
  await startWorkspace({ authVerified: false, prefs, pickWorkingDirectory }).ask('idePickFolder')
  expect(pickWorkingDirectory).not.toHaveBeenCalled()
})
