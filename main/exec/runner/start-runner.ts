/*
 * Launches a detached helper process and returns what a client needs to reach it. The program is
 * copied into the state folder and run with the current Node executable, then receives its
 * settings and a fresh token as one JSON line over stdin. It answers on stdout with a marked line
 * that carries its descriptor. Either that line arrives within the time limit, or the child is
 * killed and the call rejects.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { writeFileAtomic } from '../../base/files/atomic-file.ts'
import {
  bootstrapProtocol,
  type RunnerBootstrap,
  type RunnerDescriptor,
  readLines,
  readyMarker,
  runnerProgram,
} from './protocol.ts'
import { type ActiveRunnerRecord, DetachedRunnerClientError } from './runner-connection.ts'

/** How long a runner takes to be ready, at most. */
const startLimitMs = 10_000

export type RunnerOptions = Omit<RunnerBootstrap, 'protocol' | 'bearerToken' | 'runnerId'>

/** Starts a runner that outlives this process. */
export async function startRunner(
  program: string,
  { maxWarmProcesses, stateRootDir, undrivenIdleTimeoutMs, version, warmIdleTimeoutMs }: RunnerOptions,
): Promise<ActiveRunnerRecord> {
  // A copy: an update replaces the original while the runner runs. With its extension no package.json nearby changes what it is.
  const copy = path.join(stateRootDir, 'bin', `${runnerProgram}.cjs`)
  await writeFileAtomic(copy, await readFile(program))
  const bearerToken = randomBytes(32).toString('base64url')
  const runnerId = `runner-${Date.now()}-${randomBytes(4).toString('hex')}`
  const bootstrap: RunnerBootstrap = {
    protocol: bootstrapProtocol,
    bearerToken,
    runnerId,
    version,
    stateRootDir,
    maxWarmProcesses,
    undrivenIdleTimeoutMs,
    warmIdleTimeoutMs,
  }
  const child = spawn(process.execPath, [copy], { cwd: homedir(), detached: true, windowsHide: true })
  child.stdin.on('error', () => {}) // it has ended, which is heard below
  // The token travels by stdin, so it isn't among the arguments, which other processes can often
  // list.
  child.stdin.end(`${JSON.stringify(bootstrap)}\n`)
  try {
    return { descriptor: await descriptorOf(child), bearerToken }
  } catch (error) {
    // A detached child would otherwise run on, with nobody holding the token made for it.
    child.kill('SIGKILL')
    throw error
  } finally {
    // Done on success too: open pipes and a referenced child would keep this process from ending.
    child.stdout.destroy()
    child.stderr.destroy()
    child.unref()
  }
}

function descriptorOf(child: ChildProcess): Promise<RunnerDescriptor> {
  const { promise, reject, resolve } = Promise.withResolvers<RunnerDescriptor>()
  // Only the first settling of a promise counts, so a close that follows the ready line changes
  // nothing.
  const fail = (reason: string, cause?: unknown) => reject(new DetachedRunnerClientError(reason, { cause }))
  let complaint = ''
  child.stderr?.setEncoding('utf8').on('data', (text) => {
    complaint += text
  })
  const timer = setTimeout(() => {
    fail(`Detached runner failed to report readiness within ${startLimitMs}ms: ${complaint}`)
  }, startLimitMs)
  child.on('error', (error) => fail(error.message, error))
  child.on('close', (code, signal) =>
    fail(`Detached runner exited during startup (code=${code}, signal=${signal}): ${complaint}`),
  )
  if (child.stdout) {
    // Lines without the marker are passed over, so the runner may print other things first.
    readLines(child.stdout, (line) => {
      if (!line.startsWith(readyMarker)) return
      try {
        resolve(JSON.parse(line.slice(readyMarker.length)))
      } catch (error) {
        fail('The detached runner did not say how to reach it.', error)
      }
    })
  }
  return promise.finally(() => clearTimeout(timer))
}
