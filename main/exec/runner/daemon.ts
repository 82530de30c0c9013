import { parseRecord } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { DaemonRunner } from './daemon-runner.ts'
import { bootstrapProtocol, type RunnerBootstrap, readLines, readyMarker } from './protocol.ts'

/**
 * The detached runner's program. It reads one line that tells it who it is, answers with one when it's ready, and then
 * lives apart from whoever started it.
 */

// Nobody reads any more what it says once it's ready.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

let isBootstrapped = false
readLines(process.stdin, (line) => {
  if (isBootstrapped || !line.trim()) return
  isBootstrapped = true
  process.stdin.destroy()
  void start(line)
})

async function start(line: string): Promise<void> {
  const said = parseRecord(line)
  if (!said) return fail('Invalid bootstrap JSON')
  if (!isBootstrap(said)) return fail('Unsupported bootstrap protocol')
  try {
    const runner = new DaemonRunner(said, reportError)
    for (const signal of ['SIGTERM', 'SIGINT'] as const) process.on(signal, () => void runner.close())
    console.log(readyMarker + JSON.stringify(await runner.start()))
  } catch (error) {
    fail(`Runner failed to start: ${error instanceof Error ? error.stack : error}`)
  }
}

const isBootstrap = (said: object): said is RunnerBootstrap =>
  'protocol' in said && said.protocol === bootstrapProtocol && 'bearerToken' in said && Boolean(said.bearerToken)

function fail(reason: string): void {
  console.error(reason)
  process.exit(1)
}

function reportError(error: unknown): void {
  if (process.env.VX_RUNNER_DEBUG === '1') console.error(`[detached-runner] ${messageOf(error)}`)
}
