/*
 * Runs the container tools from a model's call to its result, with a shell script in place of the
 * docker program that executes everything on this computer. `workInside` builds the folders, the
 * binding and a harness with scripted answers, but the calls run only once `ask` is awaited, so a
 * test can still put files in place before that. `results` then gives the outcomes in the order of
 * the calls. The last two tests need no harness and check path mapping and `runProgram` directly.
 */
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import { startTestHarness } from '../harness.fixture.ts'
import { containerTools } from './container-tools.ts'
import { isHiddenEvaluationPath, mapHostPathToContainer, toHostMirrorPath } from './host-mirror.ts'
import { runProgram } from './run-program.ts'

/** Runs what it is asked to on this computer. */
const docker = `#!/bin/sh
[ "$1" = exec ] || exit 64
shift
while :; do
  case $1 in
    -i) shift ;;
    -w) cd "$2" || exit 1; shift 2 ;;
    *) break ;;
  esac
done
[ "$1" = box ] || exit 65
shift
INSIDE=yes exec "$@"
`

/** A "container" whose working folder is a plain one, and a model that makes the given calls. */
async function workInside(calls: readonly (readonly [tool: string, input: object])[]) {
  // The expected paths are compared as text, so links in the temporary folder's own path are
  // resolved first. The apostrophe in the name makes any command fail that puts a path into a
  // shell script without quoting it.
  const home = await realpath(await mkdtemp(path.join(tmpdir(), "vantrel-it's-")))
  onTestFinished(() => rm(home, { recursive: true }))
  const [workdir, mirror, launcherDir] = ['app', 'mirror', 'launchers'].map((name) => path.join(home, name))
  await Promise.all([workdir!, mirror!].map((folder) => mkdir(folder)))
  const dockerBin = path.join(home, 'docker')
  await writeFile(dockerBin, docker, { mode: 0o755 })
  const container = {
    containerName: 'box',
    dockerBin,
    containerWorkdir: workdir!,
    hostMirrorDir: mirror!,
    launcherDir: launcherDir!,
  }
  // Each call is an answer of its own, so they run one after another and a later one sees the
  // files that an earlier one left. The closing text ends the turn.
  const started = await startTestHarness({
    host: { getSessionContainer: () => container, getCwd: () => mirror! },
    answers: [...calls.map(([call, input]) => [{ call, input }]), ['Done.']],
  })
  await Effect.runPromise(
    started.harness.engine.tool.transform((registry) => {
      for (const tool of containerTools(started.harness)) registry.add(tool)
    }),
  )
  const { engine, sessionID } = started
  // The session stands in the mirror, which maps to the container's working folder. That is why
  // `pwd` in a shell call prints `workdir`.
  await Effect.runPromise(engine.sessions.move({ sessionID, location: { directory: mirror! } }))
  return { ...started, home, workdir: workdir!, mirror: mirror!, launchers: launcherDir! }
}

test('files and commands of a session are those of its container', async () => {
  const { ask, launchers, mirror, results, workdir } = await workInside([
    ['write', { path: 'src/a.py', content: 'one\none\n' }],
    ['edit', { path: 'src/a.py', oldString: 'one', newString: '$&', replaceAll: true }],
    ['read', { path: 'src/a.py', limit: 1 }],
    ['glob', { pattern: '*.py' }],
    ['grep', { pattern: '^.&', include: '*.py' }],
    ['shell', { command: 'echo $INSIDE; pwd; cat src/a.py' }],
    ['shell', { command: 'true' }],
  ])
  await ask('Go on.')
  const file = path.join(workdir, 'src/a.py')
  const [written, edited, read, found, hits, printed] = await results()
  expect(written).toContain(`Wrote 8 bytes to ${file} inside container box.`)
  // `$&` is what `String.replace` would expand to the matched text, here `one`. Two literal copies
  // with their line breaks make 6 bytes; an expanded one would leave the file at 8.
  expect(edited).toContain(`Applied 2 edit(s) to ${file} (6 bytes).`)
  expect(read).toContain(`<file path="${file}">\n    1\t$&\n\n(Showing lines 1-1 of 3 in ${file})\n</file>`)
  expect(found).toContain(file)
  expect(hits).toContain(`${file}:1:$&`)
  // `yes` comes from the variable that the docker script sets, which shows that the command went
  // through it.
  expect(printed).toContain(`yes\n${workdir}\n$&\n$&`)
  expect(await readFile(path.join(mirror, 'src/a.py'), 'utf8')).toBe('$&\n$&\n')
  // Two shell calls ran in the same folder. A launcher is named by a hash of its content, so they
  // share one file.
  expect(await readdir(launchers)).toHaveLength(1)
})

test('the end of a long line is shown by a command, and stays', async () => {
  const long = `${'long '.repeat(1000)}end`
  const { ask, results, workdir } = await workInside([
    ['read', { path: 'a' }],
    ['write', { path: 'a', content: 'one\nlong' }],
    ['edit', { path: 'a', oldString: 'one', newString: 'two' }],
    ['write', { path: 'a', content: `three\n${long}` }],
    ['write', { path: 'a', content: 'four' }],
  ])
  const file = path.join(workdir, 'a')
  await writeFile(file, `one\n${long}`)
  await ask('Go on.')
  const [read = '', ...others] = (await results()) as string[]
  // The last call has left only `four` in the file, and the command that `read` suggested needs
  // the long line again.
  await writeFile(file, `one\n${long}`)
  const [, command = ''] = /<\/file>\n.*line 2\. .*`(.*)`\)$/.exec(read) ?? []
  expect((await runProgram('/bin/sh', ['-c', command])).output.toString()).toBe(`${long.slice(2000)}\n`)
  expect(others).toEqual(
    ['lacks the end of line 2', 'Applied', 'Wrote', 'Wrote'].map((text) => expect.stringContaining(text)),
  )
})

test('what cannot be done is said', async () => {
  const { ask, home, mirror, results, workdir } = await workInside([
    ['read', { path: 'gone' }],
    ['read', { path: '/tests/run.sh' }],
    ['write', { path: '/solution/../tests/x', content: '' }],
    ['edit', { path: 'bytes', oldString: 'a', newString: 'b' }],
    ['edit', { path: 'a', oldString: 'x', newString: 'b' }],
    ['grep', { pattern: '(' }],
    ['glob', { pattern: `${'*a'.repeat(20)}b` }],
    ['write', { path: 'out/b', content: 'x' }],
  ])
  // The byte 0xff never occurs in UTF-8. The `a` before it would match the edit, so only the
  // encoding can be the reason to refuse.
  await writeFile(path.join(workdir, 'bytes'), Buffer.from([0x61, 0xff]))
  await writeFile(path.join(workdir, 'a'), 'xx')
  // A hundred times `a` fits the twenty stars of the pattern in a huge number of ways, and none of
  // them ends in `b`. Without this name the matching would finish at once.
  await writeFile(path.join(workdir, 'a'.repeat(100)), '')
  // The link leads from the mirror to `home`. Writing `out/b` has to succeed in the container,
  // while its copy must not follow the link.
  await symlink(home, path.join(mirror, 'out'))
  await ask('Go on.')
  const texts = [
    ...['File not found in container', 'is hidden', 'cannot write to /tests/x', 'no UTF-8 text', 'matched 2 times'],
    ...['The search in the container failed', 'takes too long', 'Wrote 1 bytes'],
  ]
  expect(await results()).toEqual(texts.map((text) => expect.stringContaining(text)))
  expect(await readdir(home)).not.toContain('b') // nothing leaves the mirror
})

test('paths on both sides', async () => {
  const mirror = { containerWorkdir: '', hostMirrorDir: '/home/me/box' }
  const pairs = {
    '/home/me/box/src/a.py': '/app/src/a.py',
    'src\\a.py': '/app/src/a.py',
    '.': '/app',
    '/etc/x': '/etc/x',
  }
  for (const [named, inside] of Object.entries(pairs)) expect(await mapHostPathToContainer(mirror, named)).toBe(inside)
  expect(['/app/src/a.py', '/app', '/etc/x'].map((file) => toHostMirrorPath(mirror, file))).toEqual([
    ...['/home/me/box/src/a.py', '/home/me/box', '/etc/x'],
  ])
  // `/testsuite` only begins like a hidden folder, so whole path segments have to be compared.
  expect(['/tests', '/solution/a', '/testsuite'].map(isHiddenEvaluationPath)).toEqual([true, true, false])
})

test('how a program ends', async () => {
  const run = (script: string, options = {}) => runProgram('/bin/sh', ['-c', script], options)
  expect(await run('cat; echo no >&2; exit 3', { input: 'in' })).toEqual({
    exitCode: 3,
    errors: 'no',
    output: Buffer.from('in'),
  })
  // A killed program has no exit code of its own and counts as 1. One that never started has no
  // process ID and gets 127.
  expect(await run('sleep 9', { timeoutMs: 50 })).toMatchObject({ exitCode: 1 })
  expect(await runProgram('/no/such', [])).toMatchObject({ exitCode: 127, errors: expect.stringContaining('ENOENT') })
})
