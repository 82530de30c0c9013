/*
 * Exercises the catalogue as a whole on folders made for each test: reading task folders, finding
 * a task by what a person types, and fetching with a real git from a repository on disk. Each test
 * passes its own `homeDir` and an explicit `env`, so a `VANTREL_HOME` of the real environment
 * can't change where tasks are looked for.
 */
import { execFileSync } from 'node:child_process'
import { readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { addFiles, answerTask, createHome, recordSteps } from '../tbench.fixture.ts'
import { listTBenchTasks } from './list-tasks.ts'
import { resolveTBenchTask } from './resolve-task.ts'
import { syncTBenchCatalog } from './sync-catalogue.ts'

const tb4 = '.vantrel/tbench/terminal-bench/tasks'
const tb2 = '.vantrel/tbench/terminal-bench/legacy'

test('a task is read from its folder, with limits that this computer can bear', async () => {
  // Odd values that each meet a rule: "#" between quotes starts no comment, a list may span lines,
  // `version = 2` isn't text and gives way to `schema_version`, and a description under
  // `[metadata]` isn't read.
  const settings = `
schema_version = "1.1"
artifacts = [
  "/app/a#1.txt", # its answer
  '/app/out/',
]
[task]
version = 2
keywords = ["git"]
[metadata]
description = "not here"
difficulty = "hard # really"
[environment]
docker_image = "ghcr.io:443/tasks/fix-git:1"
cpus = 1.4
memory_mb = 20000
build_timeout_sec = 30
[verifier]
environment_mode = "separate"
`
  // `only-canary` is left without an instruction once its canary line is gone, and `.git` is
  // skipped for its leading dot. The image of `bad-image` begins like an option of `docker`.
  const home = await createHome({
    ...answerTask(`${tb4}/fix-git`, settings),
    ...answerTask(`${tb4}/bad-image`, '[environment]\ndocker_image = "-v/:/host"\ncpus = 0'),
    [`${tb4}/only-canary/task.toml`]: '',
    [`${tb4}/only-canary/instruction.md`]: '# harbor-canary 1234',
    [`${tb4}/.git/task.toml`]: '',
  })
  // `homeDir` already leads to this same folder, so both tasks would come twice if roots weren't
  // reduced to one per path.
  const options = { homeDir: home, env: { TB_TASKS_DIR: path.join(home, tb4) } }
  const [bad, good, ...others] = await listTBenchTasks(options)
  expect(others).toEqual([])
  expect(bad).toMatchObject({ slug: 'bad-image', dockerImage: null, cpus: 2, difficulty: 'tb4.1', version: '1.0' })
  // 1.4 processors round to 1, 20000 MB are cut to 16384 and 30 seconds are raised to 60. The
  // verifier stays `same` because the task has no `tests/Dockerfile`.
  expect(good).toMatchObject({
    id: 'tb4/fix-git',
    name: 'terminal-bench/fix-git',
    version: '1.1',
    difficulty: 'hard # really',
    tags: ['git'],
    artifacts: ['/app/a#1.txt', '/app/out/'],
    dockerImage: 'ghcr.io:443/tasks/fix-git:1',
    cpus: 1,
    memoryMb: 16_384,
    buildTimeoutSec: 60,
    verifierTimeoutSec: 600,
    verifierMode: 'same',
    description: '',
    instruction: 'Write "done" into answer.txt.',
  })
})

test('a person names a task as they like', async () => {
  const home = await createHome({
    ...answerTask(`${tb4}/db-wal`),
    ...answerTask(`${tb4}/fix-git`),
    ...answerTask(`${tb2}/fix-git`),
    ...answerTask(`${tb2}/fix-ocaml`, '[metadata]\ncategory = "compilers"'),
    ...answerTask('mine/own'),
  })
  const options = { homeDir: home, env: {} }
  const find = async (query: string, more = {}) => {
    const { error, task } = await resolveTBenchTask({ query, ...more }, options)
    return task?.id ?? error
  }
  // `fix` begins three names, so the first task containing the word wins, and the `tb4` root comes
  // before `tb2`. `mine/own` lies in no root and is reached only by its path.
  const cases = {
    'fix-git': 'tb4/fix-git',
    'Terminal-Bench/fix-git': 'tb4/fix-git',
    'tb2/fix-git': 'tb2/fix-git',
    'terminal-bench/legacy/fix-git': 'tb2/fix-git',
    db: 'tb4/db-wal',
    fix: 'tb4/fix-git',
    compilers: 'tb2/fix-ocaml',
    [path.join(home, 'mine/own')]: 'custom/own',
    nothing: expect.stringContaining('Unknown Terminal-Bench task "nothing". Run `/tbench list`'),
  }
  for (const [query, id] of Object.entries(cases)) expect(await find(query), query).toEqual(id)
  expect(await find('compilers', { random: true })).toBe('tb2/fix-ocaml')
  expect(await find('compilers', { random: true, suite: 'tb4' })).toContain('matched filter "compilers"')
  const empty = await resolveTBenchTask({ query: 'fix-git' }, { homeDir: path.join(home, 'mine'), env: {} })
  expect(empty.error).toContain('Run `/tbench sync`')
})

test('the catalogue is fetched and kept up to date, and outlives a download that fails', async () => {
  const home = await createHome(answerTask('public/tasks/first'))
  const repository = path.join(home, 'public')
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: repository, stdio: 'ignore' })
  const publish = () => [git('add', '.'), git('commit', '-m', 'tasks')]
  git('init', '-b', 'main')
  publish()
  const { progress, steps } = recordSteps()
  const env = { PATH: process.env.PATH, TBENCH_REPO_URL: `file://${repository}`, TBENCH_NO_AUTO_SYNC: '1' }
  const sync = async (more = {}) => {
    const { error, tasks } = await syncTBenchCatalog({ homeDir: home, env, progress, ...more })
    return [tasks.map(({ slug }) => slug), error]
  }
  expect(await sync()).toEqual([[], expect.stringContaining('disabled')])
  expect(await sync({ update: true })).toEqual([['first'], undefined])

  await addFiles(home, answerTask('public/tasks/second'))
  publish()
  expect(await sync()).toEqual([['first'], undefined])
  expect(await sync({ update: true })).toEqual([['first', 'second'], undefined])

  // Now the fetch fails and so does the clone that follows it, which gives the last two steps. The
  // tasks must survive, with no staging folder left beside them.
  await rm(repository, { recursive: true })
  expect(await sync({ update: true })).toEqual([['first', 'second'], expect.stringContaining('Failed to clone')])
  expect(await readdir(path.join(home, '.vantrel/tbench'))).toEqual(['terminal-bench'])
  expect(steps.map(([label, exitCode]) => [label.split(' ')[2], exitCode])).toEqual([
    ['Download', 0],
    ['Update', 0],
    ['Update', 128],
    ['Download', 128],
  ])
})
