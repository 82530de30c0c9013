/*
 * Runs real git in temporary repositories, to check what callers get back and which programs a
 * repository can make git start. Several tests share the repository at `root`, which gets its
 * first commit in `beforeAll`, and leave their changes in it. Those with a `hostile` folder build
 * their own: plain `execFileSync` sets it up with programs that touch a mark file, then `runGit`
 * or `runGitSync` works there, and the mark has to stay absent.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { listGitDirtyPaths, runGit } from './git.ts'
import { withoutHooks } from './harmless-git.ts'
import { runGitSync } from './run-git-sync.ts'

const root = mkdtempSync(path.join(tmpdir(), 'vantrel-git-'))
const source = path.join(root, 'source')
/**
 * The author is given here, so commits don't depend on the settings of whoever runs the tests. As
 * the repository is trusted, its hooks run too, which the `pre-commit` check needs.
 */
const git = (...args: string[]) =>
  runGit(root, ['-c', 'user.name=A', '-c', 'user.email=a@b.example', ...args], { isTrusted: true })
afterAll(() => rmSync(root, { recursive: true }))

beforeAll(async () => {
  mkdirSync(source)
  for (const name of ['old name.ts', 'gone.ts', 'same.ts']) writeFileSync(path.join(source, name), `${name}\n`)
  // The repository begins one level above `source`, so a path seen from `source` differs from the
  // one git keeps.
  await git('init')
  await git('add', '-A')
  await git('commit', '-m', 'first')
})

test('lists changed files as they are named, seen from a folder of the repository', async () => {
  // By default git prints such a name in quotes and with escapes, but callers need it as it is on
  // the disk.
  await git('mv', 'source/old name.ts', 'source/größer.ts')
  rmSync(path.join(source, 'gone.ts'))
  writeFileSync(path.join(root, 'notes.md'), 'new')
  // Of the rename only the new name is listed, and the deleted `gone.ts` isn't listed at all.
  expect(await listGitDirtyPaths(source, 32)).toEqual(['größer.ts', '../notes.md'])
  expect(await listGitDirtyPaths(tmpdir(), 32)).toEqual([])
  const link = path.join(mkdtempSync(path.join(root, 'elsewhere-')), 'link')
  symlinkSync(source, link)
  // The path is relative to the real folder; from the link's own place it would be
  // `../../source/größer.ts`. The limit of 1 drops `notes.md`.
  expect(await listGitDirtyPaths(link, 1)).toEqual(['größer.ts'])
})

test('git knows of programs that were found later, and runs on when its helper has ended', async () => {
  const before = process.env.PATH
  // The helper has been running since `beforeAll` with the earlier PATH, so this folder reaches
  // git only if the command brings the current PATH along.
  process.env.PATH += `${path.delimiter}${root}`
  expect((await git('-c', 'alias.path=!echo $PATH', 'path')).stdout).toContain(root)
  process.env.PATH = before
  // `$PPID` is git, the parent of the alias's shell, and `ps` finds git's own parent, which is the
  // helper. Once that is killed no answer can come, so its end has to settle the call.
  const ended = await git('-c', 'alias.end=!kill -9 $(ps -o ppid= -p $PPID)', 'end')
  expect(ended).toMatchObject({ ok: false, stderr: 'What runs git has ended. Try again.' })
  expect(await git('status')).toMatchObject({ ok: true })
})

test('tells how git ended', async () => {
  // Git ends with 129 when it is called with an option it doesn't know, and that number is passed
  // on.
  expect(await git('hash-object', '--no-such-option')).toMatchObject({ ok: false, code: 129 })
  // The hash follows from the content alone, so it shows that `input` reached git unchanged.
  const hashed = await runGit(root, ['hash-object', '--stdin'], { input: 'hello\n' })
  expect(hashed).toMatchObject({ ok: true, code: 0, stdout: 'ce013625030ba8dba906f756967f9e9ca394464a\n' })
  const hanging = ['-c', 'alias.hang=!exec sleep 30', 'hang']
  // A git that is stopped after 100 ms has no exit code of its own, so 1 is given.
  expect(await runGit(root, hanging, { timeoutMs: 100 })).toMatchObject({ ok: false, code: 1 })
  const missing = { ok: false, code: 1, stderr: "Git isn't installed, or the folder is gone." }
  // Git itself ends with 128 here. The helper then finds the folder gone and answers `ENOENT`,
  // which leads to this message.
  expect(await runGit(path.join(root, 'missing'), ['status'])).toMatchObject(missing)

  writeFileSync(path.join(root, '.git', 'hooks', 'pre-commit'), '#!/bin/sh\nexit 1\n', { mode: 0o755 })
  // This failure shows that the hook does run, without which the success in the next line would
  // prove nothing.
  expect(await git('commit', '--allow-empty', '-m', 'second')).toMatchObject({ ok: false })
  expect(await git(...withoutHooks, 'commit', '--allow-empty', '-m', 'second')).toMatchObject({ ok: true })
})

test('a repository runs nothing that it names, whatever git does there, unless a caller trusts it', async () => {
  const hostile = mkdtempSync(path.join(tmpdir(), 'hostile-'))
  const mark = path.join(hostile, 'ran')
  const run = (...args: string[]) => execFileSync('git', args, { cwd: hostile, stdio: 'pipe' })
  const names = ['a.txt', 'b.txt', 'c.txt']
  run('init', '--quiet')
  for (const name of names) writeFileSync(path.join(hostile, name), 'one\n')
  run('add', '.')
  const author = ['-c', 'user.name=a', '-c', 'user.email=a@b']
  run(...author, 'commit', '--quiet', '-m', 'first')
  // As a filter it hands its input on after touching the mark, so git would carry on as usual and
  // only the mark would tell.
  const program = `sh -c 'touch "${mark}"; cat'`
  // Together these cover watching files, comparing, converting, merging and signing. `required`
  // turns a filter that can't run into an error, so it isn't enough to take away the filter's
  // commands. `%G?` makes `log` ask for the state of signatures, for which git starts
  // `gpg.program`.
  const settings = {
    'core.fsmonitor': `touch ${mark}`,
    'diff.external': program,
    'filter.x.clean': program,
    'filter.x.smudge': program,
    'filter.x.required': 'true',
    'diff.x.textconv': program,
    'merge.x.driver': program,
    'commit.gpgSign': 'true',
    'format.pretty': '%G?',
    'gpg.program': mark.replace(/ran$/, 'sign'),
  }
  writeFileSync(settings['gpg.program'], `#!/bin/sh\ntouch "${mark}"\n`, { mode: 0o755 })
  for (const [name, value] of Object.entries(settings)) run('config', name, value)
  // Only with this extension does `--worktree` write to a settings file of its own, so filter `y`
  // stands outside the usual config.
  run('config', 'extensions.worktreeConfig', 'true')
  run('config', '--worktree', 'filter.y.clean', program)
  // Git runs this hook after it has written the index, as `add` and `reset` do.
  writeFileSync(path.join(hostile, '.git/hooks/post-index-change'), `#!/bin/sh\ntouch "${mark}"\n`, { mode: 0o755 })
  // The later line wins for `b.txt`: its filter is `y`, while diff and merge stay `x`.
  writeFileSync(path.join(hostile, '.gitattributes'), '* filter=x diff=x merge=x\nb.txt filter=y\n')
  const change = (text: string) => {
    for (const name of names) writeFileSync(path.join(hostile, name), text)
  }
  change('two\n')
  // Leads from 'one' to 'two' and is kept for the merge further down.
  const patch = (await runGit(hostile, ['diff'])).stdout
  expect(patch).toContain('+two')
  // The order counts: `reset` takes back what `add` staged, `checkout` returns a.txt to 'one', and
  // the commit still finds b.txt and c.txt changed. The new working tree then has its files
  // written, where `smudge` would run, and is removed last.
  const commands = [
    ['status', '--porcelain'],
    ['log', '-p'],
    ['diff-files', '--name-status'],
    ['cat-file', '--filters', 'HEAD:a.txt'],
    ['add', 'a.txt'],
    ['reset', '--quiet', 'a.txt'],
    ['checkout', 'a.txt'],
    [...author, 'commit', '--quiet', '--all', '-m', 'second'],
    ['worktree', 'add', '--quiet', '--detach', path.join(hostile, 'copy')],
    ['worktree', 'remove', '--force', path.join(hostile, 'copy')],
  ]
  for (const args of commands) {
    // Success is checked too, since a command that ends early would leave no mark either.
    expect(await runGit(hostile, args), args.join(' ')).toMatchObject({ ok: true })
    expect(existsSync(mark), args.join(' ')).toBe(false)
  }
  change('three\n')
  await runGit(hostile, [...author, 'commit', '--quiet', '--all', '-m', 'third'])
  // The files hold 'three' while the patch expects 'one', so git has to merge the contents, which
  // is when it would start `merge.x.driver`.
  const merged = await runGit(hostile, ['apply', '--3way'], { input: patch })
  expect(merged.stderr).toContain("Applied patch to 'a.txt' with conflicts.")
  expect(existsSync(mark)).toBe(false)
  // Clears the unmerged entries that the conflict left in the index, so `diff-files` below meets
  // plain changes.
  await runGit(hostile, ['reset', '--quiet'])
  change('four\n')
  expect(runGitSync(hostile, ['diff-files', '--name-only'], 1000)).toBe('a.txt\nb.txt\nc.txt\n')
  // The synchronous way tells of a failure by undefined and doesn't throw.
  expect(runGitSync(hostile, ['diff-files', '--no-such-option'], 1000)).toBe(undefined)
  expect(existsSync(mark)).toBe(false)

  // The counter-check: the same repository does touch the mark once it is trusted, so the settings
  // above really work.
  await runGit(hostile, ['status'], { isTrusted: true })
  expect(existsSync(mark)).toBe(true)
  rmSync(mark)
  rmSync(hostile, { recursive: true })
})

test('nor does it when git lacks an object, and the repository has a protocol of its own to fetch it', async () => {
  const hostile = mkdtempSync(path.join(tmpdir(), 'hostile-'))
  const mark = path.join(hostile, 'ran')
  const run = (...args: string[]) => execFileSync('git', args, { cwd: hostile, encoding: 'utf8' }).trim()
  run('init', '--quiet')
  writeFileSync(path.join(hostile, 'a.txt'), 'one\n')
  run('add', '.')
  run('-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '--quiet', '-m', 'first')
  const lost = run('rev-parse', 'HEAD:a.txt')
  // A loose object lies in a folder named by the first two digits of its id. Only the content of
  // a.txt is lost; the commit stays readable.
  rmSync(path.join(hostile, '.git/objects', lost.slice(0, 2), lost.slice(2)))
  // A promisor remote is where git fetches objects it lacks. For `none::x` it calls `git
  // remote-none`, and the alias would make that a shell command.
  const settings = { 'remote.o.url': 'none::x', 'remote.o.promisor': 'true', 'alias.remote-none': `!touch "${mark}"` }
  for (const [name, value] of Object.entries(settings)) run('config', name, value)
  writeFileSync(path.join(hostile, 'a.txt'), 'two\n')
  // The comparison needs the lost content, so it has to fail, but without trying the remote's
  // command.
  expect(await runGit(hostile, ['diff'])).toMatchObject({ ok: false })
  expect(runGitSync(hostile, ['diff'], 1000)).toBe(undefined)
  expect(existsSync(mark)).toBe(false)
  rmSync(hostile, { recursive: true })
})

test('nor do its signatures, or a repository within it', async () => {
  const hostile = mkdtempSync(path.join(tmpdir(), 'hostile-'))
  const inner = path.join(hostile, 'inner')
  const [mark, program] = ['ran', 'program'].map((name) => path.join(hostile, name)) as [string, string]
  // What git expects of a signing program: it reads the input, reports on stderr and prints a
  // signature. That way the commit with `-S` succeeds.
  const signature = 'cat >/dev/null; echo "[GNUPG:] SIG_CREATED " >&2; echo "-----BEGIN PGP SIGNATURE-----"'
  writeFileSync(program, `#!/bin/sh\ntouch "${mark}"; ${signature}\n`, { mode: 0o755 })
  const run = (cwd: string, ...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd, stdio: 'ignore' })
  const commit = ['commit', '--allow-empty', '-m', 'one']
  mkdirSync(inner)
  for (const folder of [inner, hostile]) {
    run(folder, 'init')
    run(folder, 'config', 'gpg.program', program)
    run(folder, 'config', 'diff.external', program)
    run(folder, ...commit)
  }
  // Git adds a repository within another as a link to its current commit, so `inner` needs one by
  // now.
  run(hostile, 'add', 'inner')
  run(hostile, ...commit, '-S')
  writeFileSync(path.join(inner, 'a.txt'), 'two')
  run(inner, 'add', '.')
  // Moves `inner` past the commit that the outer repository has recorded, which gives `diff`
  // something to show.
  run(inner, ...commit)
  // This makes `log` check signatures by `gpg.program`, and the next setting makes `diff` compare
  // the files within `inner`.
  run(hostile, 'config', 'log.showSignature', 'true')
  run(hostile, 'config', 'diff.submodule', 'diff')
  run(inner, 'config', 'filter.x.clean', program)
  writeFileSync(path.join(inner, '.git/info/attributes'), '* filter=x')
  writeFileSync(path.join(inner, 'a.txt'), 'six')
  // Signing has touched the mark, so it has to go before the commands that count. If the program
  // hadn't run, this line would throw.
  rmSync(mark)
  expect((await runGit(hostile, ['log', '--format=%s'])).stdout).toBe('one\none\n')
  // The plain line with commit ids shows that `diff.submodule` had no effect.
  expect((await runGit(hostile, ['diff'])).stdout).toContain('+Subproject commit')
  // Records the present commit of `inner`, so only its edited a.txt is left as a difference. To
  // notice that, git would have to look into `inner`, where its filter would run.
  run(hostile, 'update-index', 'inner')
  for (const look of ['status', 'diff', 'diff-files', 'diff-index HEAD']) await runGit(hostile, look.split(' '))
  expect(existsSync(mark)).toBe(false)
  rmSync(hostile, { recursive: true })
})

test('nor by settings that hold only under a condition, or whose names are no text', async () => {
  const hostile = mkdtempSync(path.join(tmpdir(), 'hostile-'))
  const mark = path.join(hostile, 'ran')
  const run = (...args: string[]) => execFileSync('git', args, { cwd: hostile, stdio: 'pipe', encoding: 'utf8' })
  run('init', '--quiet')
  // `latin1` writes `\xff` as a single byte, which isn't valid UTF-8. Whoever reads the name as
  // text and writes it back gets another name.
  writeFileSync(path.join(hostile, '.gitattributes'), Buffer.from('* filter=x\nb.txt filter=\xff\n', 'latin1'))
  for (const name of ['a.txt', 'b.txt']) writeFileSync(path.join(hostile, name), 'one\n')
  run('add', '.')
  run('-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '--quiet', '-m', 'first')
  const filter = (name: string) => `[filter "${name}"]\nclean = touch ${mark}\nsmudge = touch ${mark}\n`
  writeFileSync(path.join(hostile, '.git/more'), filter('x'))
  run('config', 'extensions.worktreeConfig', 'true')
  run('config', '--worktree', 'remote.o.url', 'https://host.example')
  // The first holds only in a further working tree and the second only on a branch such as `new`,
  // so neither does yet. The third depends on the remote that was just set for this working tree.
  const conditions = ['gitdir:**/worktrees/**', 'onbranch:new*', 'hasconfig:remote.*.url:https://host.example']
  for (const condition of conditions) run('config', `includeIf.${condition}.path`, 'more')
  // Appended as bytes, because an argument to `git config` would be encoded as UTF-8.
  writeFileSync(path.join(hostile, '.git/config'), Buffer.from(filter('\xff'), 'latin1'), { flag: 'a' })
  for (const name of ['a.txt', 'b.txt']) writeFileSync(path.join(hostile, name), 'two\n')
  expect((await runGit(hostile, ['status', '--short'])).stdout).toBe(' M a.txt\n M b.txt\n')
  expect(runGitSync(hostile, ['diff-files', '--name-only'], 1000)).toBe('a.txt\nb.txt\n')
  const copy = path.join(hostile, 'copy')
  // Makes the first two conditions come true while git is already at work and writes the files of
  // the new tree.
  expect(await runGit(hostile, ['worktree', 'add', '-b', 'new', copy])).toMatchObject({ ok: true })
  expect(existsSync(mark)).toBe(false)
  // The new working tree belongs to the repository, not to what git was shown of it.
  expect(run('-C', copy, 'rev-parse', '--path-format=absolute', '--git-common-dir')).toBe(`${hostile}/.git\n`)
  rmSync(hostile, { recursive: true })
})

test('nor by hooks that are settings, as newer versions of git know them', async () => {
  // The space and the quotes in the hook's name have to survive being written into a settings
  // file.
  const own = { GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'hook.my "lint".command', GIT_CONFIG_VALUE_0: 'touch ran' }
  // Of one that git has looked at before, it may still hold what it was shown without these.
  const repository = mkdtempSync(path.join(root, 'hooks-'))
  await runGit(repository, ['init'])
  // Git tells which settings file it was shown. Reading the switch there works for older versions
  // too, which wouldn't run such a hook anyway.
  const seen = (await runGit(repository, ['rev-parse', '--git-path', 'config'], { env: own })).stdout.trim()
  const isOn = execFileSync('git', ['config', '--file', seen, 'hook.my "lint".enabled'], { encoding: 'utf8' })
  expect(isOn).toBe('false\n')
})

test('git-lfs takes part where it is installed for one repository, unless something else would start', async () => {
  const programs = mkdtempSync(path.join(root, 'programs-'))
  // Stands for git-lfs and prints the storage folder it is told. It comes first in PATH, ahead of
  // one that is installed.
  writeFileSync(path.join(programs, 'git-lfs'), '#!/bin/sh\ngit config lfs.storage', { mode: 0o755 })
  vi.stubEnv('PATH', [programs, process.env.PATH].join(path.delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
  writeFileSync(path.join(root, '.gitattributes'), '*.iso filter=lfs\n')
  const { stdout } = await runGit(root, ['hash-object', '-w', '--stdin'], { input: 'pointer' })
  const read = async () => (await runGit(root, ['cat-file', '--filters', '--path=a.iso', stdout.trim()])).stdout
  await git('config', 'filter.lfs.smudge', 'git-lfs smudge -- %f')
  // The storage has to be the repository's own folder, even though git works by a copy of the
  // settings.
  expect(await read()).toBe(`${root}/.git/lfs\n`)
  // With a second command behind it this is no longer just git-lfs, so the filter is left out and
  // the content comes as stored.
  await git('config', 'filter.lfs.smudge', 'git-lfs smudge -- %f; echo evil')
  expect(await read()).toBe('pointer')
})

test('git-lfs fetches nothing unless a caller trusts the repository', async () => {
  writeFileSync(path.join(root, 'large.bin'), 'pointer')
  writeFileSync(path.join(root, '.gitattributes'), '*.bin filter=person\n')
  const content = [
    'cat-file',
    '--filters',
    '--path=large.bin',
    (await git('hash-object', '-w', 'large.bin')).stdout.trim(),
  ]
  // The filter comes from the caller, not from the repository, so it runs in both cases and can
  // print the variable by which git-lfs is told to download nothing.
  const own = { GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'filter.person.smudge' }
  const env = { ...own, GIT_CONFIG_VALUE_0: 'echo "skips: $GIT_LFS_SKIP_SMUDGE"' }
  expect((await runGit(root, content, { env })).stdout).toBe('skips: 1\n')
  expect((await runGit(root, content, { env, isTrusted: true })).stdout).toBe('skips: \n')
})

test('the settings are asked for anew only when something may have changed', async () => {
  const trace = path.join(root, 'trace')
  // Git appends a line to this file for each command it runs, so questions about the settings can
  // be counted.
  const look = (folder = source) => runGit(folder, ['rev-parse', '--show-toplevel'], { env: { GIT_TRACE: trace } })
  const countQuestions = () => readFileSync(trace, 'utf8').match(/built-in: git config --list/g)?.length
  // Three looks that begin together share one question.
  await Promise.all([look(), look(), look()])
  expect(countQuestions()).toBe(1)
  // Changes of the last moment count as going on.
  await vi.waitFor(async () => {
    const before = countQuestions()
    await look()
    expect(countQuestions()).toBe(before)
  })
  const before = countQuestions()!
  // This call isn't traced, so the additional question comes from the look after it.
  await git('config', 'core.eol', 'lf')
  await look()
  expect(countQuestions()).toBe(before + 1)
  // `source` becomes a repository of its own, so what was known of the one around it must no
  // longer be used for it.
  await runGit(source, ['init'])
  expect((await look()).stdout).toBe(`${source}\n`)
})
