/*
 * Runs real shell commands through `hostShellSandbox` in a temporary home folder, then looks at
 * what they printed and at the files they left. `beforeEach` fills that home anew, and `run` has a
 * command prepared and then starts whatever shell comes out of it. A refusal shows as missing
 * output or as an unchanged file, so most commands are joined with `;` and go on after one. Tests
 * that need a working bubblewrap are skipped where it can't be had; those that pass a
 * `findBackend` of their own run without it.
 */
import { execFile, execFileSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { runGit } from '../../base/git/git.ts'
import { bubblewrap } from './bubblewrap.ts'
import { hostShellSandbox, type SandboxOptions, type SandboxRequest } from './host-shell-sandbox.ts'
import { seatbelt } from './seatbelt.ts'

/**
 * Asked while the module loads, since `skipIf` needs the answer when the tests are declared.
 */
const isOffered = await bubblewrap().then(
  () => true,
  () => false,
)

/**
 * Both are set anew for each test, so helpers must read them when called, not when defined.
 */
let home = ''
let project = ''
const inHome = (file: string) => path.join(home, file)
/**
 * The text "old" is what later checks compare with to see that a file was left alone.
 */
const write = (file: string, text = 'old') => {
  mkdirSync(path.dirname(inHome(file)), { recursive: true })
  writeFileSync(inHome(file), text)
}

beforeEach(() => {
  // The real path, because the sandbox works with real paths: were the temporary folder reached by
  // a link, `pwd` and the rules would show another name than `home`.
  home = realpathSync(mkdtempSync(path.join(tmpdir(), 'vantrel-home-')))
  // The apostrophe makes each test in this folder fail if a path is quoted wrongly on its way to
  // the shell.
  project = inHome("it's/project")
  for (const file of [
    "it's/project/a",
    '.ssh/keys/id',
    '.vantrel/secret',
    '.vantrel/stores/files/note',
    'dotfiles/bashrc',
  ])
    write(file)
  // A start-up file is often a link. Writing to its target must be refused too, which the tests
  // try by the name `dotfiles/bashrc`.
  symlinkSync(inHome('dotfiles/bashrc'), inHome('.bashrc'))
})
afterEach(() => rmSync(home, { recursive: true }))

/**
 * The environment holds `PATH` alone, so a command that uses `~` has to set `HOME` itself.
 */
async function run(
  command: string,
  { cwd = project, ...request }: Partial<SandboxRequest> & { cwd?: string } = {},
  options: Partial<SandboxOptions> = {},
) {
  // `prepare` changes this object in place: its shell becomes the launcher, and its folder and
  // variables are replaced or added to. It must therefore be read again after that call.
  const shell = { command, cwd, shell: '/bin/sh', env: { PATH: process.env.PATH! } }
  const warnings: string[] = []
  const prepare = hostShellSandbox({ warn: (message) => warnings.push(message), homeDir: home, ...options })
  // By default a writable folder lies within a read-only one, so the narrower rule has to win. The
  // slash in the session's id must not make a further folder: "ses/1" becomes `ses_1`.
  const prepared = await prepare(shell, {
    sessionsRoot: inHome('.vantrel/sessions'),
    sessionId: 'ses/1',
    workspaceRoot: project,
    extraAllowedWriteDirs: [inHome('.vantrel/stores/files')],
    extraDeniedWriteDirs: [inHome('.vantrel/stores')],
    ...request,
  })
  // A command that exits with another code than 0 rejects, but the error carries its output as
  // well. Returning it lets tests look at both streams after a failure.
  const ended = await promisify(execFile)(shell.shell, ['-c', command], { cwd: shell.cwd, env: shell.env }).catch(
    (error) => error,
  )
  return { ...prepared, warnings, stdout: String(ended.stdout).trim(), stderr: String(ended.stderr) }
}

test.skipIf(!isOffered)('a command writes in its workspace alone, and sees no secrets', async () => {
  // Only two things should be printed. `cat a` gives "old" without a line end, which the bare
  // `echo` adds, and it runs only if `$TMPDIR` could be written. The last line gives 3, the exit
  // code of the inner shell. A secret, "lost" or "open" would stand between them.
  const all = [
    'touch new; touch ~/x; echo bad > "$HOME/dotfiles/bashrc"; echo new > ~/.vantrel/stores/files/note',
    'cat ~/.ssh/keys/id ~/.vantrel/secret; touch ~/.ssh/lost && echo lost; mount -o remount,rw / && echo open',
    'cat /proc/$PPID/root$HOME/.ssh/keys/id; touch "$TMPDIR/t" && cat a; echo',
    'echo $$ > shell-pid; sh -c "exit 3"; echo $?',
  ]
  const { pidFilePath, stdout, wrapped } = await run(`HOME=${home}; ${all.join('\n')}`)
  expect(wrapped).toBe(true)
  expect(stdout).toBe('old\n3')
  expect(existsSync(path.join(project, 'new'))).toBe(true)
  expect([inHome('x'), inHome('.ssh/lost')].filter(existsSync)).toEqual([])
  expect(readFileSync(inHome('dotfiles/bashrc'), 'utf8')).toBe('old')
  expect(readFileSync(inHome('.vantrel/stores/files/note'), 'utf8')).toBe('new\n')
  // The launcher writes the number without a line end, which the pattern would not accept.
  expect(readFileSync(pidFilePath!, 'utf8')).toMatch(/^\d+$/)
})

// A socket leads to a program outside the sandbox, which isn't bound by its rules.
test.skipIf(!isOffered)('a command reaches no program that would do for it what it may not', async () => {
  const terminals = `tmux-${process.getuid!()}`
  const sockets = [inHome('run/bus'), inHome('agent.sock'), inHome(`${terminals}/default`)]
  for (const folder of ['run', terminals]) mkdirSync(inHome(folder))
  const servers = sockets.map((socket) => createServer((client) => client.end('open')).listen(socket))
  onTestFinished(() => servers.forEach((server) => void server.close()))
  await Promise.all(servers.map((server) => once(server, 'listening')))
  write('.npmrc', 'token')
  // Errors are swallowed, so a socket that can't be reached prints nothing. It holds only single
  // quotes, as the shell line puts it in double ones.
  const speak = `require('net').connect(process.argv[1]).on('error', () => {}).pipe(process.stdout)`
  const line = `for socket in ${sockets.join(' ')}; do node -e "${speak}" $socket; done; cat ${inHome('.npmrc')}; echo .`
  // First without the variables: the sockets answer, which shows that the client works and that a
  // later silence comes from the sandbox. The token of `.npmrc` is missing already.
  expect((await run(line)).stdout).toBe('openopenopen.')
  // These go into the environment of this process, not of the command, which gets only `PATH` from
  // `run`. The sandbox learns from them which sockets to close.
  vi.stubEnv('XDG_RUNTIME_DIR', inHome('run'))
  vi.stubEnv('SSH_AUTH_SOCK', inHome('agent.sock'))
  vi.stubEnv('TMUX_TMPDIR', home)
  const { stdout } = await run(line)
  vi.unstubAllEnvs()
  expect(stdout).toBe('.')
})

test.skipIf(!isOffered)('another folder than the workspace can be read, a hidden one not entered', async () => {
  const elsewhere = await run('touch x; pwd; ls .bashrc', { cwd: home })
  expect(elsewhere.stdout).toBe(`${home}\n.bashrc`)
  expect(existsSync(inHome('x'))).toBe(false)
  // `echo` would run even if `touch` failed, so empty output means that the shell never got going
  // in that folder.
  expect((await run('touch x; echo ran', { cwd: inHome('.ssh/keys') })).stdout).toBe('')
})

test.skipIf(!isOffered)('with the home folder as workspace, secrets and start-up files stay closed', async () => {
  const { stdout } = await run(
    `cd ${home}; touch x && ls .ssh .vantrel/secret; mv dotfiles others; echo bad > dotfiles/bashrc; cat dotfiles/bashrc`,
    {
      cwd: home,
      workspaceRoot: home,
    },
  )
  // `.ssh` can be listed but looks empty, and the secret gives only an error. "old" proves two
  // refusals: had the folder been moved, `cat` would find no file, and had the write worked, it
  // would print "bad".
  expect(stdout).toBe('.ssh:\nold')
  expect(existsSync(inHome('x'))).toBe(true)
})

/**
 * Runs outside the sandbox, to set up what a command then finds. The message of git is shown when
 * it fails.
 */
const git = async (folder: string, ...args: string[]) => {
  const { ok, stderr } = await runGit(folder, ['-c', 'user.name=A', '-c', 'user.email=a@b.example', ...args])
  expect(ok, stderr).toBe(true)
}
/**
 * Ends with `-m`, so the message has to follow directly. `-q` keeps the commit out of the compared
 * output.
 */
const commit = 'git -c user.name=A -c user.email=a@b.example commit -qm'

test.skipIf(!isOffered)('in a worktree a command may commit, and set no hooks or settings', async () => {
  await git(project, 'init')
  await git(project, 'commit', '--allow-empty', '-m', 'first')
  // Lies within `.vantrel`, which is otherwise closed, so the workspace has to be opened again
  // inside it.
  const worktree = inHome('.vantrel/worktrees/one')
  await git(project, 'worktree', 'add', worktree)
  const gitFolder = `"${project}/.git"`
  // The first line needs to write in the project's `.git`, outside the workspace. The rest tries
  // to use that access for settings and hooks, and to put another `worktrees` folder, with a
  // `commondir` of its own, in place of the real one.
  const { stdout } = await run(
    `touch a; git add a; ${commit} second; git log --format=%s
    touch ${gitFolder}/../a; git config core.pager bad; echo x > .git; echo x > ${gitFolder}/hooks/pre-commit
    cd ${gitFolder}; mv worktrees others; mkdir -p worktrees/one; echo /bad > worktrees/one/commondir
    git config core.pager`,
    { cwd: worktree, workspaceRoot: worktree },
  )
  // The last `git config` would add a third line, "bad", if the setting had been written.
  expect(stdout).toBe('second\nfirst')
  expect(existsSync(path.join(project, '.git/hooks/pre-commit'))).toBe(false)
  expect(readFileSync(path.join(project, '.git/worktrees/one/commondir'), 'utf8')).toBe('../..\n')
})

test.skipIf(!isOffered)('in a submodule a command may commit, also with settings of its own', async () => {
  await git(project, 'init')
  await git(project, 'commit', '--allow-empty', '-m', 'first')
  const outer = inHome('outer')
  mkdirSync(outer)
  execFileSync('git', ['init', '-q'], { cwd: outer })
  // Git refuses to clone a submodule from a local path unless this protocol is allowed.
  const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', project, 'part']
  execFileSync('git', add, { cwd: outer, stdio: 'ignore' })
  const part = path.join(outer, 'part')
  const commitThere = async (name: string) =>
    (await run(`${commit} ${name} --allow-empty; git log -1 --format=%s`, { cwd: part, workspaceRoot: part })).stdout
  expect(await commitThere('second')).toBe('second')
  // This moves `core.worktree` from `config` to `config.worktree`. The sandbox finds the way back
  // from the git folder by that setting, so it has to read it through git, not from one file.
  execFileSync('git', ['sparse-checkout', 'set', 'docs'], { cwd: part })
  expect(await commitThere('third')).toBe('third')
})

test.skipIf(!isOffered)('a `.git` that a command has written opens no other folder to the next one', async () => {
  // A worktree that leads back to `other`. Naming it from another folder must therefore open
  // nothing.
  write('other/.git/worktrees/one/gitdir', `${inHome('other')}/.git\n`)
  write('other/.git/worktrees/one/commondir', '../..\n')
  // The third way leads back correctly, but its `commondir` names a folder that doesn't hold it
  // under `worktrees`. The fourth names a repository that has no `core.worktree`, and the last a
  // real worktree of someone else's.
  const ways = [
    `echo "gitdir: ${inHome('.ssh')}" > .git`,
    `ln -s ${inHome('.ssh')} .git`,
    `mkdir own; echo ${inHome('.ssh')} > own/commondir; echo "$PWD/.git" > own/gitdir; echo "gitdir: own" > .git`,
    `echo "gitdir: ${inHome('other')}/.git" > .git`,
    `echo "gitdir: ${inHome('other')}/.git/worktrees/one" > .git`,
  ]
  for (const [index, way] of ways.entries()) {
    const folder = inHome(`new${index}`)
    mkdirSync(folder)
    const request = { cwd: folder, workspaceRoot: folder }
    // The layout is read before a command starts, so what this one writes can only matter to the
    // next.
    await run(way, request)
    // Without the file the runs below would pass without having tried anything.
    expect(existsSync(path.join(folder, '.git'))).toBe(true)
    await run(`cat ${inHome('.ssh')}/keys/id; touch ${inHome('.ssh')}/bad ${inHome('other')}/.git/bad`, request)
    const { stdout } = await run(`cat ${inHome('.ssh')}/keys/id; touch ${inHome('other')}/.git/bad; echo .`, request)
    // The way is compared along with the output, so that a failure names it.
    expect([way, stdout]).toEqual([way, '.'])
  }
  expect([inHome('.ssh/bad'), inHome('other/.git/bad')].filter(existsSync)).toEqual([])
})

test('the sandbox of macOS gets its rules in their order', async () => {
  const program = inHome('sandbox-exec')
  // Stands in for the real program, so this runs on other systems too. The launcher calls it with
  // `-f`, the profile, the shell and the command's arguments: `$2` is the file to print, and the
  // others give "-f /bin/sh -c".
  write('sandbox-exec', '#!/bin/sh\necho "$1" "$3" "$4"; cat "$2"\n')
  chmodSync(program, 0o755)
  const root = inHome('Documents/a "b" \\c')
  mkdirSync(root, { recursive: true })
  const { stdout } = await run('pwd', { cwd: root, workspaceRoot: root }, { findBackend: () => seatbelt(program) })
  const [called, ...profile] = stdout.replaceAll(home, '~').split('\n')
  expect(called).toBe('-f /bin/sh -c')
  // A quote and a backslash each get a backslash before them, or the path would end its string
  // early.
  const escaped = '~/Documents/a \\"b\\" \\\\c'
  const at = (line: string) => profile.indexOf(line)
  expect(profile).not.toContain('  (subpath "~/Documents")')
  // In such a profile the last rule that matches wins, so the wide ones have to come before their
  // exceptions.
  const order = [
    '(allow default)',
    '(deny file-read*',
    '  (subpath "~/.ssh")',
    '  (subpath "~/.vantrel")',
    '(allow file-read*',
    '  (subpath "~/.vantrel/sessions/ses_1/sandbox/tmp")',
    '(deny file-write*)',
    '(allow file-write*',
    '  (literal "/dev/null")',
    `  (subpath "${escaped}")`,
    `  (subpath "${escaped}/.git/hooks")`,
    `  (literal "${escaped}/HEAD")`,
    `(allow file-write-create (literal "${escaped}/.git/hooks"))`,
  ].map(at)
  expect(order).toEqual(order.toSorted((a, b) => a - b))
  // A missing line has the index -1. At the front it would still count as sorted, as in -1, 3, 5,
  // so the order alone doesn't prove that the lines are there.
  expect(order).not.toContain(-1)
})

test.skipIf(!isOffered)('each project has caches of its own to build with', async () => {
  const line =
    'for cache in $GOCACHE $npm_config_cache $UV_CACHE_DIR $GRADLE_USER_HOME; do mkdir -p $cache && touch $cache/a && echo $cache; done'
  const { stdout } = await run(line)
  const caches = stdout.split('\n')
  expect(caches).toHaveLength(4)
  // The folder is named by the project, not by the session.
  expect((await run(line, { sessionId: 'ses/2' })).stdout).toBe(stdout)
  // A cache lies at root, project, variable, so two steps up lead to the folder of all projects.
  const root = path.dirname(path.dirname(caches[0]!))
  // As if unused since 1970, far beyond the 30 days that caches are kept. The other project's
  // command then clears it away.
  utimesSync(path.dirname(caches[0]!), 0, 0)
  mkdirSync(inHome('other'))
  const other = { cwd: inHome('other'), workspaceRoot: inHome('other') }
  // One line from `ls` and four caches: the other project sees a single folder there.
  expect((await run(`ls ${root}; ${line}`, other)).stdout.split('\n')).toHaveLength(5)
  // The clearing isn't awaited before the command starts, so it may end later.
  await expect.poll(() => existsSync(caches[0]!)).toBe(false)
})

test('where there is a sandbox that does not work, commands fail until it does', async () => {
  const program = inHome('bwrap')
  write('bwrap', '#!/bin/sh\necho "bwrap: setting up uid map: Permission denied" >&2; exit 1\n')
  chmodSync(program, 0o755)
  const prepare = hostShellSandbox({
    warn: () => {},
    homeDir: home,
    // The first candidate exists and fails, the second is missing. The failure has to be reported,
    // and not taken for a system without a sandbox.
    findBackend: () => bubblewrap([program, '/no/bwrap']),
  })
  const request = { sessionId: 'ses/1', workspaceRoot: project, extraAllowedWriteDirs: [], extraDeniedWriteDirs: [] }
  // Both calls share one `prepare`, which remembers a backend that it found but must forget a
  // failure. Each passes a new shell, since that object is changed.
  const start = () =>
    prepare(
      { command: 'pwd', cwd: project, shell: '/bin/sh', env: {} },
      { sessionsRoot: inHome('.vantrel/sessions'), ...request },
    )
  await expect(start()).rejects.toThrow("doesn't work here: bwrap: setting up uid map: Permission denied")
  // Overwriting keeps the file's mode, so it can still be executed.
  write('bwrap', '#!/bin/sh\n')
  expect(await start()).toMatchObject({ wrapped: true })
})

test('without a sandbox a command runs as it is, and that is said once', async () => {
  const { stdout, warnings, wrapped } = await run('echo $0', {}, { findBackend: () => bubblewrap(['/no/bwrap']) })
  // `$0` is the shell that was started: "/bin/sh" shows that no launcher took its place.
  expect([wrapped, stdout]).toEqual([false, '/bin/sh'])
  expect(warnings).toEqual([expect.stringMatching(/^Commands run without a sandbox: .*\/no\/bwrap/)])
})
