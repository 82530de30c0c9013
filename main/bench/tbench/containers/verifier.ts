/*
 * Runs a task's tests on what the agent has made and turns the files they leave into a verdict. A
 * sandbox of names and docker calls is set up first, then filled in one of two ways: with a copy
 * of the practice container, or with the verifier's own image and the agent's artifacts. The
 * script runs in it, and reward and report are read while the container is still there. At the end
 * the container is removed, after a failure as well.
 */
import { randomBytes } from 'node:crypto'
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { numberOf, parseRecord } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { exists } from '../exists.ts'
import type { TBenchPracticeSession, TBenchVerification } from '../records.ts'
import type { TBenchProcessResult } from '../run-tool.ts'
import { parseCtrfCriteria } from './ctrf.ts'
import { type DockerOptions, linesAsStatus, runDocker, type TBenchRun } from './docker.ts'
import {
  copyRepository,
  markOf,
  ownLabelArgs,
  removeContainer,
  removeImage,
  sanitizeContainerNamePart,
} from './practice-container.ts'
import { hashTaskTree, inspectDockerImage } from './task-image.ts'

/**
 * Grades what the agent has done with the task's own tests, in another container: the person and the agent go on in
 * theirs. Tests that fail are a verdict; it fails itself when they can't be run.
 */
export async function runTBenchVerifier(session: TBenchPracticeSession, run: TBenchRun): Promise<TBenchVerification> {
  const { containerName, runtime, task } = session
  const { slug, verifierMode: mode } = task
  const { progress, signal } = run
  const startedAtMs = Date.now()
  // Checked before the step begins, so that a task without tests leaves no open step behind.
  if (!(await exists(path.join(task.taskDir, 'tests', 'test.sh')))) {
    throw new Error(`Task ${slug} does not have a tests/test.sh verifier script.`)
  }
  progress.status(`Running Terminal-Bench verifier (${slug})…`, `${mode} sandbox`)
  const finish = progress.step(`[tbench verify] Official Terminal-Bench verifier (${mode} sandbox)`)
  const mark = randomBytes(3).toString('hex')
  // With a container ending in a1b2c3 and the mark d4e5f6, the copy is tagged a1b2c3-d4e5f6. The
  // first half lets removeLeftContainers find the trial it belongs to; the second keeps two
  // gradings of one container apart.
  const sandbox: Sandbox = {
    name: `${containerName}-verify-${mark}`,
    copyTag: `${copyRepository}/${sanitizeContainerNamePart(slug)}:${markOf(containerName)}-${mark}`,
    // An exit code other than 0 comes back as a result here, while must turns it into an error.
    docker: (args, options) => runDocker(runtime, args, { signal, ...options }),
    async must(args, timeoutMs, failure) {
      const { exitCode, output } = await runDocker(runtime, args, { signal, timeoutMs })
      if (exitCode !== 0) throw new Error(`${failure}: ${output}`)
    },
  }
  try {
    const folder = mode === 'separate' ? await startOwnImage(sandbox, session, run) : await startCopy(sandbox, session)
    // The script gets the task's own limit, but at most six minutes. Its exit code isn't checked
    // here, because failed tests are a verdict.
    const tested = await sandbox.docker(['exec', '-w', folder, sandbox.name, '/bin/bash', '/tests/test.sh'], {
      timeoutMs: Math.min(360, task.verifierTimeoutSec) * 1000,
      onLine: linesAsStatus(run, `Verifying ${slug}…`),
    })
    const print = (script: string) =>
      sandbox.docker(['exec', sandbox.name, '/bin/sh', '-c', script], { timeoutMs: 8000, longestOutput: longestReport })
    // The files lie inside the sandbox, so they must be read before the finally block removes it.
    const reward = readReward((await print(printReward)).stdout, tested)
    const criteria = parseCtrfCriteria((await print(printReport)).stdout)

    // A full reward counts even when the script ran out of time. One just below, such as 0.9995,
    // passes only if the script ended in time.
    const passed = reward >= 1 || (reward >= 0.999 && !tested.timedOut)
    const durationMs = Math.max(1, Date.now() - startedAtMs)
    const testsPassed = criteria.filter(({ status }) => status === 'passed').length
    const verdict = `Verdict: ${passed ? 'PASS' : 'FAIL'} · reward = ${reward}`
    const outputTail = [
      `${verdict} · duration = ${(durationMs / 1000).toFixed(1)}s`,
      criteria.length > 0 && `Criteria: ${testsPassed}/${criteria.length} passed`,
      tested.output.slice(-2400),
    ]
    const { exitCode, timedOut } = tested
    const output = outputTail.filter(Boolean).join('\n')
    // A script may end with 0 and still give no full reward; the step then shows 1, while the
    // returned exitCode stays that of the script.
    finish({ exitCode: passed ? 0 : exitCode || 1, timedOut, output })
    return {
      passed,
      reward,
      exitCode,
      timedOut,
      durationMs,
      mode,
      criteria,
      testsPassed,
      outputTail: output,
      testsTotal: criteria.length,
      verifiedAtMs: Date.now(),
    }
  } catch (error) {
    finish({ exitCode: 1, output: messageOf(error) })
    throw error
  } finally {
    // The names were fixed before anything started, so this works after a start that failed
    // halfway. No signal is passed on, so an interrupted run cleans up too.
    await removeContainer(runtime, sandbox.name)
    // The container goes first, as it uses the image. A separate verifier image is kept for the
    // next grading.
    if (mode === 'same') await removeImage(runtime, sandbox.copyTag)
  }
}

/** It holds all that a failed test has printed. */
const longestReport = 16_000_000
/** An agent may have made gigabytes, and what isn't copied counts as not done. */
const copyingMs = 600_000

/**
 * The text file wins over the JSON one. With neither, nothing is printed and the exit code
 * decides.
 */
const printReward = 'cd /logs/verifier && if [ -f reward.txt ]; then cat reward.txt; else cat reward.json; fi'
const printReport = 'cat /logs/verifier/ctrf.json'

/** A script that tells no reward has one by how it ends. */
function readReward(told: string, { exitCode, timedOut }: TBenchProcessResult): number {
  if (!told) return exitCode === 0 && !timedOut ? 1 : 0
  // The text "0.5 points" gives 0.5, and so does {"reward": 0.5}. An object without a usable
  // reward counts as 0.
  const reward = told.startsWith('{') ? parseRecord(told)?.reward : Number(told.split(/\s/)[0])
  return numberOf(reward) ?? 0
}

/**
 * What the two ways of starting share with the grading itself: they create the container under
 * name, and the caller runs the tests in it and removes it.
 */
interface Sandbox {
  /** That of its container. */
  readonly name: string
  /** The image of a copied practice container. */
  readonly copyTag: string
  readonly docker: (args: readonly string[], options: DockerOptions) => Promise<TBenchProcessResult>
  /** Fails with the given words and what docker says. */
  readonly must: (args: readonly string[], timeoutMs: number, failure: string) => Promise<void>
}

/** Starts a copy of the practice container with the tests. Gives the folder in which they run. */
async function startCopy(sandbox: Sandbox, session: TBenchPracticeSession): Promise<string> {
  const { containerName, containerWorkdir, task } = session
  const { copyTag, docker, must, name } = sandbox
  // A commit keeps the files but no running processes, so the copy starts with nothing but sleep.
  await must(['commit', containerName, copyTag], copyingMs, `Failed to snapshot container ${containerName}`)
  const run = ['run', '-d', '--name', name, ...ownLabelArgs, '-w', containerWorkdir, copyTag, 'sleep', 'infinity']
  await must(run, copyingMs, 'Failed to start snapshot verifier container')
  // What the agent may have put there must not stand for the verdict.
  const prepare = 'rm -rf /tests /logs/verifier; mkdir -p /tests /logs/verifier'
  // This has to come before the tests are copied in, or it would delete them.
  await docker(['exec', name, '/bin/sh', '-c', prepare], { timeoutMs: 8000 })
  const tests = path.join(task.taskDir, 'tests')
  // The /. at the end copies what is in the folder, so the script lands at /tests/test.sh and not
  // one folder deeper.
  await must(['cp', `${tests}/.`, `${name}:/tests/`], copyingMs, 'Failed to stage /tests into verifier container')
  return containerWorkdir
}

/** Starts the verifier's own image with what the agent has made. It has the tests already. */
async function startOwnImage(sandbox: Sandbox, session: TBenchPracticeSession, run: TBenchRun): Promise<string> {
  const { containerWorkdir, runtime, task } = session
  const { slug } = task
  const recipe = path.join(task.taskDir, 'tests')
  // The hash covers the whole tests folder, so a changed test gives a new tag and a new build.
  const image = `vx-tbench-verifier/${sanitizeContainerNamePart(slug)}:${await hashTaskTree(recipe)}`
  if (!(await inspectDockerImage(runtime, image, run.signal))) {
    run.progress.status(`Building verifier sandbox image (${slug})…`, 'tests/Dockerfile')
    const built = await sandbox.docker(['build', '-t', image, recipe], {
      timeoutMs: task.buildTimeoutSec * 1000,
      onLine: linesAsStatus(run, `Building verifier image (${slug})…`),
    })
    const failure = `Failed to build separate verifier image for ${slug}: ${built.output.slice(-800)}`
    if (built.exitCode !== 0) throw new Error(failure)
  }
  const start = ['run', '-d', '--name', sandbox.name, ...ownLabelArgs, image, 'sleep', 'infinity']
  await sandbox.must(start, copyingMs, 'Failed to boot separate verifier container')

  // Docker can't copy from one container to another, so the artifacts pass through a folder on
  // this machine.
  const staging = await mkdtemp(path.join(tmpdir(), 'vx-tb-artifacts-'))
  try {
    // A task that names none hands over all that is in the working folder.
    const artifacts = task.artifacts.length > 0 ? task.artifacts : [`${containerWorkdir}/.`]
    for (const [index, artifact] of artifacts.entries()) {
      // A folder for each keeps /a/out and /b/out from overwriting each other.
      await copyArtifact(sandbox, session.containerName, artifact, path.join(staging, `art-${index}`))
    }
  } finally {
    const report = (error: unknown) => logNonFatalError('tbench', error, 'remove-artifacts')
    // A folder that can't be removed is logged and doesn't replace the verdict or an earlier
    // error.
    await rm(staging, { recursive: true, force: true }).catch(report)
  }
  return '/tests'
}

/** One that the agent hasn't made is missing there too. */
async function copyArtifact({ docker, name }: Sandbox, from: string, artifact: string, folder: string): Promise<void> {
  // Docker puts an artifact under its own name into a folder that exists; otherwise the artifact
  // itself would take the folder's name.
  await mkdir(folder)
  const taken = await docker(['cp', `${from}:${artifact}`, folder], { timeoutMs: copyingMs })
  if (taken.exitCode !== 0) return
  const isContent = artifact.endsWith('/.')
  // /app/answer.txt goes to /app, /app/. also goes to /app, and /. goes to the root. Paths in a
  // container are POSIX ones whatever this machine uses.
  const destination = isContent ? artifact.slice(0, -2) || '/' : path.posix.dirname(artifact)
  // The verifier's image need not have that folder.
  await docker(['exec', name, 'mkdir', '-p', destination], { timeoutMs: 8000 })
  for (const entry of await readdir(folder)) {
    await docker(['cp', path.join(folder, entry), `${name}:${destination}`], { timeoutMs: copyingMs })
  }
}
