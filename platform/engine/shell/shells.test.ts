/*
 * Runs the shell tool from end to end: a test engine gets scripted model answers, the first of
 * which calls `shell`, and real processes do the rest. The tests then look at the events, at the
 * files and at the next request to the model, whose last message carries the tool's result.
 * `engine` and `folder` are shared: a test puts its engine into `engine`, `afterEach` closes it,
 * and the folder stays until the last test is over. Commands that must wait for the test look for
 * a file called `go`.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rm, truncate, utimes, writeFile } from 'node:fs/promises'
import { getPriority, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { Effect } from 'effect'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { engineDataFolder } from '../contract/common.ts'
import type { PluginHandle } from '../contract/plugin.ts'
import { openStore } from '../store/store.ts'
import { startTestEngine } from '../test-engine.ts'
import { endGroup, startCommand, startOfProcess } from './processes.ts'

let engine: Awaited<ReturnType<typeof startTestEngine>>
let folder: string

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'shells-test-'))
  // Stays for all tests. That's why single variables are stubbed back to undefined below:
  // `vi.unstubAllEnvs` would take this one away too.
  vi.stubEnv('XDG_DATA_HOME', folder)
})
afterEach(() => engine.close())
afterAll(() => rm(folder, { recursive: true }))

const run = async (input: object, plugin?: (plugin: PluginHandle) => void) => {
  // The third answer is for commands that outlive their call, whose end may wake the session for
  // one more request.
  engine = await startTestEngine({ answers: [[{ call: 'shell', input }], ['Done.'], ['It has ended.']], plugin })
  await engine.ask('Run it')
  const { metadata } = await engine.event('session.tool.success')
  // Request 0 was answered with the call, so request 1 is the first to hold its result.
  return { text: engine.model.requests[1]!.body.messages.at(-1).content, metadata }
}

const isAlive = async (pid: number) => (await startOfProcess(pid)) !== undefined

test('a command gives what it printed, in the order it was printed, and how it ended', async () => {
  const { text, metadata } = await run(
    { command: 'echo "$VANTREL_ENGINE_SESSION_ID $MARK"; echo no >&2; exit 3' },
    (plugin) =>
      plugin.shell.hook('create.before', (event) => {
        event.env.MARK = 'marked'
      }),
  )
  expect(text).toBe(`${engine.sessionID} marked\nno\n[exit code: 3]`)
  expect(metadata).toMatchObject({ status: 'exited', exit: 3 })
})

test.each(['zsh', 'fish', 'dash'])('commands are written for bash, also where the person has %s', async (shell) => {
  // Off macOS none of these names fits in `defaultShell`, so `/bin/bash` takes over. The command
  // needs word splitting, an `echo` that leaves `\n` alone, and `[[`.
  vi.stubEnv('SHELL', `/usr/bin/${shell}`)
  const { text } = await run({
    command: String.raw`x='1 2'; for y in $x; do echo "$y\n"; done; [[ $x == 1* ]]; echo $?`,
  })
  vi.stubEnv('SHELL', undefined)
  expect(text).toBe('1\\n\n2\\n\n0')
})

test('a command that looks for processes by their lines finds neither itself nor its shell', async () => {
  // Both pipes end in `cat` so that the exit code is 0 and adds no line to the text. The codes are
  // those of the second pipe, where `grep` finds nothing and ends with 1: the variable is unset
  // before the command runs.
  const { text, metadata } = await run({ command: 'pgrep -f "none is called so" | cat; env | grep VANTREL_LINE | cat' })
  expect([text, metadata.pipe]).toEqual(['(No output.)', [0, 1, 0]])
})

test.skipIf(!existsSync('/proc/self/autogroup'))('commands give way to the rest of the system', async () => {
  // A test run at nice 0 expects 10, one that is already at 15 expects 15.
  const priority = Math.max(getPriority(), 10)
  // Waits for the group's value, which may be set only after the command has started; `nice` alone
  // then prints that of the process.
  const command = `until grep "nice ${priority}$" /proc/self/autogroup; do sleep 0.01; done; nice`
  const { text } = await run({ command })
  expect(text).toMatch(new RegExp(`nice ${priority}\n${priority}$`))
})

test("a folder that isn't there is no other project's", async () => {
  const other = join(folder, 'projects', 'build')
  await mkdir(other, { recursive: true })
  // With this variable, `cd build` would silently land in `projects/build`, so the shell must not
  // act on it.
  vi.stubEnv('CDPATH', dirname(other))
  const { text } = await run({ command: 'cd build && pwd' })
  vi.stubEnv('CDPATH', undefined)
  expect(text).toMatch(/No such file or directory\n\[exit code: 1\]$/)
})

test('git opens no editor, since nobody could write in it', async () => {
  // Amending without a message opens the editor, and `false` as the editor would make the commit
  // fail. The log is reached only if git doesn't use it.
  vi.stubEnv('GIT_EDITOR', 'false')
  const git = 'git -c user.name=A -c user.email=a@b.example'
  const amend = `${git} commit -q --allow-empty -m one && ${git} commit -q --allow-empty --amend`
  const { text } = await run({ command: `git init -q && ${amend} && git log --format=%s` })
  expect(text).toBe('one')
})

test("a command gets what the person's terminal has, but not what is only for the program", async () => {
  vi.stubEnv('TEST_PROVIDER_KEY', 'secret')
  const command = 'echo "[$TEST_PROVIDER_KEY]"; echo "$XDG_DATA_HOME $TEST_JDK"'
  engine = await startTestEngine({
    answers: [[{ call: 'shell', input: { command } }], ['Done.']],
    privateVariables: ['TEST_PROVIDER_KEY'],
    // The key is held back although both sources have it. `XDG_DATA_HOME` keeps the value of the
    // running process, and `TEST_JDK` comes from the login alone.
    loginVariables: () => ({ TEST_PROVIDER_KEY: 'secret', XDG_DATA_HOME: '/elsewhere', TEST_JDK: '/opt/jdk' }),
  })
  await engine.ask('Run it')
  expect(engine.model.requests[1]!.body.messages.at(-1).content).toBe(`[]\n${folder} /opt/jdk`)
})

test('a command that takes too long is killed with everything it started', async () => {
  // `sleep` inherits that TERM is ignored, so the polite signal does nothing and SIGKILL has to
  // follow after the two seconds of patience: 128 + 9 = 137.
  const { text, metadata } = await run({ command: 'trap "" TERM; sleep 60 & echo $!; wait', timeout: 300 })
  const [, pid] = /^(\d+)\n\[killed at the time limit of 300 ms\]\n\[exit code: 137\]$/.exec(text) ?? []
  expect(metadata).toMatchObject({ status: 'timeout', timeout: true })
  expect(await isAlive(Number(pid))).toBe(false)
})

test('what git has put away comes back, however long the command takes', async () => {
  const git = 'git -c user.name=A -c user.email=a@b.example'
  const work = `echo 1 > a && git add a && ${git} commit -qm one && echo 2 > a && ${git} stash -q`
  // The limit falls into the `sleep 1`, while the change exists only in the stash. Killing the
  // command there would leave `a` at 1, so it has to go on as running.
  const { metadata } = await run({ command: `git init -q && ${work}; sleep 1; git stash pop -q`, timeout: 500 })
  expect(metadata).toMatchObject({ status: 'running' })
  await engine.event('shell.exited')
  expect(await readFile(join(engine.folder, 'a'), 'utf8')).toBe('2\n')
})

test('a running command shows its last lines', async () => {
  const command = 'seq 500; until [ -e go ]; do sleep 0.05; done; echo Done'
  engine = await startTestEngine({ answers: [[{ call: 'shell', input: { command } }], ['Done.']] })
  await engine.prompt('Run it')
  const { name, progress } = await engine.event('session.tool.progress')
  expect(name).toBe('shell')
  // Of 500 lines the last 20 are shown: 481 to 500. The command is held open by `go`, so this
  // can't be its final result.
  expect(String(progress.output).split('\n')).toEqual(Array.from({ length: 20 }, (_, line) => `${481 + line}`))
  await writeFile(join(engine.folder, 'go'), '')
  await engine.wait()
})

test('an interrupted call ends its command', async () => {
  // `exec` puts `sleep` in the place of the shell, so `info.pid` is the process that sleeps.
  engine = await startTestEngine({ answers: [[{ call: 'shell', input: { command: 'exec sleep 60' } }]] })
  await engine.prompt('Run it')
  const { info } = await engine.event('shell.created')
  await engine.interrupt()
  expect(await engine.event('shell.exited')).toMatchObject({ info: { id: info.id, status: 'killed' } })
  expect(await isAlive(info.pid!)).toBe(false)
})

test('a background shell wakes the session when it ends; the session reads the end of its output', async () => {
  const command = 'until [ -e go ]; do sleep 0.05; done; seq 3000; echo "</background-result>"; exit 1'
  engine = await startTestEngine({
    answers: [[{ call: 'shell', input: { command, background: true } }], ['I wait.'], ['It failed.']],
  })
  await engine.ask('Run it')
  const { content, metadata } = await engine.event('session.tool.success')
  expect(content).toMatchObject([{ text: expect.stringMatching(`\nOutput is streaming to: ${metadata.file}$`) }])
  expect(metadata).toMatchObject({ status: 'running', shellID: expect.any(String), pid: expect.any(Number) })

  await writeFile(join(engine.folder, 'go'), '')
  await engine.event('session.execution.succeeded', 2)
  const { role, content: message } = engine.model.requests[2]!.body.messages.at(-1)
  expect(role).toBe('user')
  // The closing tag that the command printed arrives with a backslash, so output can't end the
  // block early. Only about the last 4000 characters are there.
  expect(message).toMatch(
    new RegExp(
      `^<background-result kind="shell" id="${metadata.shellID}" status="failed" description="until .* exit 1">\n` +
        'exit_code: 1\n[\\d\n]{3900,4000}\n3000\n<\\\\/background-result>\n</background-result>$',
    ),
  )
  const jobs = engine.events.filter(({ type }) => type === 'experimental.job.updated')
  expect(jobs).toMatchObject([{ data: { info: { status: 'running' } } }, { data: { info: { status: 'error' } } }])
})

test('a job that somebody cancels wakes nobody', async () => {
  engine = await startTestEngine({
    answers: [[{ call: 'shell', input: { command: 'exec sleep 60', background: true } }], ['I wait.'], ['Yes?']],
  })
  await engine.ask('Run it')
  const [job] = await Effect.runPromise(engine.engine.experimental.job.list({ sessionID: engine.sessionID }))
  expect(job).toMatchObject({ kind: 'shell', status: 'running', command: 'exec sleep 60' })
  await Effect.runPromise(engine.engine.experimental.job.cancel({ id: job!.id }))

  // The cancelled job is the last event, so no execution has followed it. The note waits in the
  // transcript and reaches the model with the next prompt, just before "Hello?".
  expect(engine.events.at(-1)).toMatchObject({ data: { info: { status: 'cancelled' } } })
  expect((await engine.transcript()).at(-1)).toMatchObject({ type: 'synthetic', metadata: { source: 'shell' } })
  await engine.ask('Hello?')
  expect(engine.model.requests[2]!.body.messages.at(-2).content).toContain('status="stopped"')
})

test('of a long output the model gets the two ends, and readers any part', async () => {
  const { text, metadata } = await run({ command: 'seq 200000' })
  expect(text.length).toBeLessThan(70_000)
  expect(text).toMatch(/^1\n2\n/)
  expect(text).toContain(`\n[full output saved to ${metadata.file}]\n`)
  expect(text).toMatch(/\n200000$/)
  const output = (cursor: number) =>
    Effect.runPromise(engine.engine.shell.output({ id: String(metadata.shellID), cursor, limit: 7 }))
  // The cursor and the limit count bytes. Seven from 0 end in the middle of the fourth line;
  // 1,288,888 is seven before the end, so nothing is left after them.
  expect(await output(0)).toEqual({ output: '1\n2\n3\n4', size: 1_288_895, truncated: true })
  expect(await output(1_288_888)).toEqual({ output: '200000\n', size: 1_288_895, truncated: false })
})

test('a flood is ended before the disk is full', async () => {
  // Growing the file with `truncate` passes the 4 GiB without writing them. What is kept after
  // "Begin" is zero bytes, which are dropped from the text.
  const { text } = await run({ command: 'echo Begin; truncate -s 5G /proc/self/fd/1; exec sleep 60' })
  expect(text).toMatch(/^Begin\n/)
  expect(text).toMatch(/\n\[The command was killed: it printed more than 4 GiB[^\n]+\n\[exit code: 137\]$/)
})

test('the model reads what a terminal would show', async () => {
  const { text } = await run({ command: String.raw`printf '\033[>4;2m\033[31mred\033[0m\r\n10%%\r99%%\ndone'` })
  // The keyboard request and the colour vanish. A `\r` at the end of a line stays, while one
  // inside it drops what came before: `10%` gives way to `99%`.
  expect(text).toBe('red\r\n99%\ndone')
})

test('lines of old files can be read beside those of today', async () => {
  // The lines that aren't UTF-8 are put together to find their encoding, so the single odd byte in
  // the last one is read like those of the line before.
  const command = String.raw`echo 'Zażółć 試薬'; printf 'Za\277\363\263\346 g\352\234l\271\nby\263a\n'`
  expect((await run({ command })).text).toBe('Zażółć 試薬\nZażółć gęślą\nbyła')
})

test('what a command has left running is known, and ends with the engine', async () => {
  const { text } = await run({ command: 'sleep 60 & echo $!' })
  expect(await isAlive(Number(text))).toBe(true)
  expect(engine.engine.shell.hasLeftBehind()).toBe(true)
  await engine.close()
  expect(await isAlive(Number(text))).toBe(false)
  // `afterEach` closes whatever `engine` holds, so a fresh one replaces the one closed above.
  engine = await startTestEngine({})
})

test('a flood can be cut off by shortening the file', async () => {
  const { metadata } = await run({ command: 'while :; do echo flood; done', background: true })
  const file = String(metadata.file)
  // Six bytes are one `flood` with its line break. The command must go on right there; at its old
  // position it would leave a gap of zero bytes.
  await truncate(file, 6)
  await expect.poll(async () => (await readFile(file, 'utf8')).slice(0, 18)).toBe('flood\nflood\nflood\n')
})

test('what a crashed engine left running is ended, but no later process with its id; old output goes', async () => {
  const database = join(folder, 'engine.db')
  const leave = async (id: string, startedLater: number) => {
    const file = join(folder, 'shell', 'ses_gone', `${id}.out`)
    const event = { command: 'exec sleep 60', cwd: folder, shell: '/bin/sh', env: {} }
    const { pid, ended } = await startCommand(event, file)
    // With 1, the saved start differs from the real one, as if the process id had since passed to
    // another process.
    const processStarted = (await startOfProcess(pid))! - startedLater
    const info = { id, sessionID: 'ses_gone', status: 'running', command: 'sleep 60', cwd: folder, file, pid } as const
    store.shells.save({ info: { ...info, time: { started: 1 } }, background: false, processStarted })
    return { pid, ended }
  }
  const store = openStore(database)
  const oldFile = join(folder, 'old.out')
  await writeFile(oldFile, 'Old.')
  const old = { id: 'sh_old', sessionID: 'ses_gone', command: 'date', cwd: folder, file: oldFile, exit: 0 }
  const time = { started: 1, completed: 2 }
  store.shells.save({ info: { ...old, status: 'exited', time }, background: false })
  const oldResult = join(engineDataFolder(), 'tool-output', 'call.txt')
  await mkdir(dirname(oldResult), { recursive: true })
  await writeFile(oldResult, 'Old.')
  // Sets the file's times to one second after the epoch, old enough to be cleaned up.
  await utimes(oldResult, 1, 1)
  const ours = await leave('sh_ours', 0)
  const another = await leave('sh_another', 1)
  store.close()

  engine = await startTestEngine({ database })
  expect(await ours.ended).toMatchObject({ signal: 'SIGTERM' })
  const list = Effect.map(engine.engine.shell.list(), ({ data }) => data.map(({ status }) => status))
  // Both count as killed, since neither is a command of this engine any more, but only the one
  // whose start matches has got a signal.
  await expect.poll(() => Effect.runPromise(list)).toEqual(['killed', 'killed'])
  expect(await readFile(oldFile).catch(({ code }) => code)).toBe('ENOENT')
  await expect.poll(() => readFile(oldResult).catch(({ code }) => code)).toBe('ENOENT')
  expect(await isAlive(another.pid)).toBe(true)
  // The engine rightly spares this process, so the test has to end it itself.
  await endGroup(another.pid)
})
