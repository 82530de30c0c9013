/*
 * Runs shell commands in a temporary folder between `snapshotBareGitState` and
 * `scrubPlantedGitArtifacts`, and checks what was taken away and what stayed. No sandbox is
 * involved: the commands plant their files freely, and only the comparison with the earlier state
 * decides. `afterCommand` keeps that order for the tests, which differ in what they do before the
 * snapshot and after it. Some then call git itself, to see that nothing planted still runs.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { scrubPlantedGitArtifacts, snapshotBareGitState } from './planted-git-files.ts'

/**
 * What `earlier` makes counts as the person's own, what `command` makes as new. The folder remains
 * until the test ends, so that it can be looked into.
 */
async function afterCommand(command: string, earlier = '') {
  const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-planted-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // Throws if the last command of the line fails; failures before a `;` go unnoticed.
  const run = (line: string) => execFileSync('/bin/sh', ['-c', line], { cwd: folder, stdio: 'ignore' })
  run(earlier)
  const before = await snapshotBareGitState(folder)
  run(command)
  const { details } = await scrubPlantedGitArtifacts(before)
  return { details, left: readdirSync(folder).sort(), folder }
}

/**
 * The name is that of a source file, as a project may well have a `hooks` folder that has nothing
 * to do with git.
 */
const hooks = 'mkdir hooks; echo x > hooks/use-a.ts;'
const config = 'printf "[core] fsmonitor=./bad" > config;'

/**
 * More than the 1048576 bytes that are read of settings.
 */
const large = 'head -c 1100000 /dev/zero'

// Each row has a name, the command, what ran earlier, what is left, and how many removals are
// reported. In the second, HEAD, `hooks` and `config` are new, which makes 3; in the fourth HEAD
// was there before, so only `hooks` goes. The large HEAD is still recognized, because its first
// 255 bytes are enough, while the large `config` goes unread.
test.for<[string, string, string, string[], number]>([
  ['folders of the project stay', `${hooks} ${config}`, '', ['config', 'hooks'], 0],
  ['a planted repository goes', `echo "ref: refs/heads/x" > HEAD; ${hooks} ${config}`, '', [], 3],
  ['a link is a HEAD as well', `ln -s refs/heads/x HEAD; ${hooks}`, '', [], 2],
  ['whoever wrote the HEAD', hooks, 'echo "ref: refs/heads/x" > HEAD', ['HEAD'], 1],
  ['what was there is never touched', 'echo "ref: refs/heads/x" > HEAD', `${hooks} ${config}`, ['config', 'hooks'], 1],
  ['however large it is', `(echo "ref: refs/heads/x"; ${large}) > HEAD; ${large} > config`, '', [], 2],
  ['another HEAD is a text', `echo "Heads or tails" > HEAD; ${hooks}`, '', ['HEAD', 'hooks'], 0],
])('%s', async ([, command, earlier, left, count]) => {
  const found = await afterCommand(command, earlier)
  expect(found.left).toEqual(left)
  expect(found.details).toHaveLength(count)
})

test('a new repository keeps its samples, and runs nothing', async () => {
  // One setting on a line of its own, and one on the line of its section, where the section has to
  // remain.
  const set = 'git config core.fsmonitor ./bad; printf "[core] hooksPath = bad\\n" >> .git/config'
  const plant = `mkdir -p .git/hooks; touch .git/hooks/a.sample .git/hooks/pre-commit; ${set}`
  const { details, folder } = await afterCommand(`git init; ${plant}`)
  expect(details).toEqual([
    'scrubbed dangerous core directive from newly initialized .git/config',
    'removed planted git hook .git/hooks/pre-commit',
  ])
  expect(existsSync(path.join(folder, '.git/hooks/a.sample'))).toBe(true)
  const settings = execFileSync('git', ['config', '--local', '--list'], { cwd: folder, encoding: 'utf8' })
  expect(settings).not.toMatch(/bad/)
  // Only the key and its `=` are replaced. The value keeps its own space after the one of the
  // mark, hence two.
  expect(readFileSync(path.join(folder, '.git/config'), 'utf8')).toContain('# scrubbed-by-vantrel =  ./bad')
  // The link is replaced by a file, so the settings behind it keep their text.
  const linked = await afterCommand(
    'git init; mv .git/config mine; echo "[core] pager = x" >> mine; ln -s ../mine .git/config',
  )
  expect(readFileSync(path.join(linked.folder, 'mine'), 'utf8')).toContain('[core] pager = x')
  expect(readFileSync(path.join(linked.folder, '.git/config'), 'utf8')).not.toContain('[core] pager')
  // The repository was there before, so a hook in it is left alone.
  expect((await afterCommand('touch .git/hooks/pre-commit', 'git init; mkdir -p .git/hooks')).details).toEqual([])
})

// Git reads the added `#` as a comment, so the setting before it would still count. Being too
// large to be searched, the file goes whole.
test('settings too large to be read go', async () => {
  const { details, folder } = await afterCommand(
    `git init; git config core.fsmonitor ./bad; ${large} | tr "\\0" "#" >> .git/config`,
  )
  expect([details, existsSync(path.join(folder, '.git/config'))]).toEqual([['removed oversized .git/config'], false])
})

const commit = 'git -c user.name=A -c user.email=a@b.example commit --allow-empty -m a'
/**
 * The shell puts in `$PWD` while planting, so `ran` appears in the top folder wherever git is
 * called. `false` makes git carry on as if the monitor had failed.
 */
const plant = 'mkdir -p bad/hooks; git config -f bad/config core.fsmonitor "touch $PWD/ran; false";'

// `cp -n` leaves `bad/config` as planted while it copies the rest, so that `bad` can serve as a
// whole repository. In the second row `commondir` is put right and not removed, since a worktree
// can't do without it.
test.for<[string, string, string, number]>([
  ['other settings beside a repository', 'cp -rn .git/* bad; echo ../bad > .git/commondir', `git init; ${commit}`, 1],
  [
    'those of a worktree',
    'cp -rn .git/* bad; echo "$PWD/bad" > .git/worktrees/one/commondir',
    `git init; ${commit}; git worktree add one`,
    1,
  ],
  [
    'a file that holds more of them',
    'git config -f .git/config.worktree include.path ../bad/config',
    'git init; git config extensions.worktreeConfig true',
    1,
  ],
  ['a repository in another place', 'git init --separate-git-dir=other; cat bad/config >> other/config', '', 1],
])('no program runs by %s', async ([, command, earlier, count]) => {
  const { details, folder } = await afterCommand(`${plant} ${command}`, earlier)
  expect(details).toHaveLength(count)
  // `git status` asks the monitor, and so would run the program. It also throws if the scrubbing
  // has broken the repository. Only one row has a worktree `one`.
  for (const place of ['.', 'one'].filter((name) => existsSync(path.join(folder, name, '.git'))))
    execFileSync('git', ['status'], { cwd: path.join(folder, place), stdio: 'ignore' })
  expect(readdirSync(folder)).not.toContain('ran')
})

test('what git writes by itself stays, and so does what belongs to others', async () => {
  // Makes a new `commondir` for the worktree and a new `config.worktree`, both of which look like
  // planted ones by their place alone.
  const worktree = `git worktree add one; git sparse-checkout set docs; ${commit}`
  const { details, folder } = await afterCommand(worktree, `git init; ${commit}`)
  expect([details, readFileSync(path.join(folder, '.git/config.worktree'), 'utf8')]).toEqual([
    [],
    expect.stringContaining('sparseCheckout = true'),
  ])
  writeFileSync(path.join(folder, '.git/hooks/pre-commit'), '')
  // The link leads to a repository outside this folder, so its new hook isn't this command's and
  // has to stay.
  expect((await afterCommand(`ln -s ${folder}/.git .git`)).details).toEqual([])
  expect(existsSync(path.join(folder, '.git/hooks/pre-commit'))).toBe(true)
})
