/*
 * Drives the VM monitor by starting its program once per request. A method names its values as the
 * program's options, the private runner spells them as arguments and takes the last JSON record
 * from the output, and a reader from the contracts shapes the answer. Nothing is remembered
 * between requests besides the settings from the constructor.
 */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { Context, Layer } from 'effect'
import {
  readVmmAdmission,
  readVmmOrder,
  readVmmRunEvents,
  readVmmRuns,
  readVmmStop,
  type VmmOrder,
} from '#shared/contracts/vantrel-os.ts'
import { type JsonRecord, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { Environment } from './places.ts'

export interface VmMonitorOptions {
  readonly binaryPath?: string
  /** Where the runs are kept. */
  readonly stateDir?: string
  readonly timeoutMs?: number
  readonly env?: Environment
}

type Run = Pick<VmmOrder, 'runId' | 'stateDir'>

/**
 * 4194304 bytes. execFile ends the program when its output grows beyond this.
 */
const mostOutputBytes = 4 * 1024 * 1024

/** Runs tools in virtual machines, through the program that watches over these. */
export class VantrelOsVmmClient {
  readonly #program: string
  readonly #stateDir: string | undefined
  readonly #timeoutMs: number
  readonly #env: Environment

  constructor({ binaryPath, env = process.env, stateDir, timeoutMs = 15_000 }: VmMonitorOptions = {}) {
    // Blank settings count as missing, so the next source is tried. The bare name at the end is
    // looked up on the PATH.
    this.#program = binaryPath?.trim() || env.VX_VMM_BIN?.trim() || 'vx-vmm'
    this.#stateDir = stateDir || env.VX_VMM_STATE_DIR?.trim()
    this.#timeoutMs = timeoutMs
    this.#env = env
  }

  async listRuns({ stateDir }: Pick<VmmOrder, 'stateDir'> = {}) {
    return readVmmRuns(await this.#run('list-runs', this.#keptIn(stateDir)))
  }

  async orderRun(order: VmmOrder) {
    const { cid, cmd, content, egressPort, host, idempotent, message, path, port, runId } = order
    const { stateDir, tool, unixSock, vmCpus, vmId, vmRamGb } = order
    // The keys are the program's option names, and their order here is the order of the arguments.
    // Undefined values may stay in, since they are dropped when the arguments are spelled.
    const given = {
      ...this.#keptIn(stateDir),
      'run-id': runId,
      'vm-id': vmId,
      cid,
      'unix-sock': unixSock,
      tool,
      cmd,
      path,
      content,
      host,
      port,
      'egress-port': egressPort,
      message,
      idempotent,
      'vm-ram-gb': vmRamGb,
      'vm-cpus': vmCpus,
    }
    return readVmmOrder(await this.#run('order-run', given))
  }

  async readRunEvents({ runId, stateDir }: Run) {
    return readVmmRunEvents(await this.#run('read-run-events', { ...this.#keptIn(stateDir), 'run-id': runId }))
  }

  async stopRun({ runId, stateDir }: Run) {
    return readVmmStop(await this.#run('stop-run', { ...this.#keptIn(stateDir), 'run-id': runId }))
  }

  /** Whether there is room for one more machine. */
  async admitCheck({ activeVms, freeDiskGb, freeRamGb, totalCores, vmCpus, vmRamGb }: Room = {}) {
    const given = {
      'vm-ram-gb': vmRamGb,
      'vm-cpus': vmCpus,
      'active-vms': activeVms,
      'free-ram-gb': freeRamGb,
      'total-cores': totalCores,
      'free-disk-gb': freeDiskGb,
    }
    return readVmmAdmission(await this.#run('admit-check', given))
  }

  #keptIn(stateDir?: string) {
    // A folder given with the call goes before the one from the constructor. Empty text becomes
    // undefined, so the option is left out instead of being sent without a value.
    return { 'state-dir': stateDir || this.#stateDir || undefined }
  }

  /** A run that has failed says so in its last line too, with more than its exit code tells. */
  async #run(subcommand: string, given: Arguments): Promise<JsonRecord> {
    const limits = {
      timeout: Math.min(120_000, Math.max(200, Math.floor(this.#timeoutMs))),
      ...({ killSignal: 'SIGKILL', maxBuffer: mostOutputBytes } as const),
    }
    try {
      const args = [subcommand, ...spelled(given)]
      // No shell is involved, so quotes, dollar signs and line breaks in a value reach the program
      // as they are.
      const { stdout } = await promisify(execFile)(this.#program, args, { ...limits, env: this.#env })
      const answer = lastRecord(stdout)
      if (answer) return answer
    } catch (error) {
      // A failed execFile attaches the output to its error. Exit code 1 with
      // {"ok":false,"error":"full"} as last line is thus returned as an answer; only without such
      // a record does this throw.
      const { stderr, stdout } = recordOf(error) ?? {}
      const answer = lastRecord(textOf(stdout) ?? '')
      if (answer) return answer
      throw new Error(`vx-vmm ${subcommand} failed: ${textOf(stderr)?.trim() || messageOf(error)}`)
    }
    // Stands after the try block, since the catch would otherwise take this error for a failed run
    // and reword it.
    throw new Error(`vx-vmm ${subcommand} returned non-JSON output`)
  }
}

export class VantrelOsVmmService extends Context.Service<VantrelOsVmmService, VantrelOsVmmClient>()(
  '@vantrelinc/agent/VantrelOsVmmService',
) {
  /**
   * The client gets no options, so its settings come from the process environment at the time the
   * layer is built.
   */
  static readonly layer = Layer.sync(this, () => new VantrelOsVmmClient())
}

interface Room {
  readonly vmRamGb?: number
  readonly vmCpus?: number
  readonly activeVms?: number
  readonly freeRamGb?: number
  readonly totalCores?: number
  readonly freeDiskGb?: number
}

type Arguments = Readonly<Record<string, string | number | boolean | undefined>>

/**
 * { cid: 3.7, content: '', idempotent: true } becomes --cid 3 --content "" --idempotent. False is
 * left out just like undefined, while 0 and empty text are kept.
 */
function spelled(given: Arguments): string[] {
  return Object.entries(given).flatMap(([name, value]) => {
    if (value === undefined || value === false) return []
    if (value === true) return [`--${name}`]
    return [`--${name}`, String(typeof value === 'number' ? Math.trunc(value) : value)]
  })
}

/** Lines of a log may come before it. */
function lastRecord(output: string): JsonRecord | undefined {
  // Read from the end, so the latest record wins and the empty piece after a final line feed is
  // skipped. A record spread over several lines is not found.
  for (const line of output.split('\n').reverse()) {
    const record = parseRecord(line.trim())
    if (record) return record
  }
  return undefined
}
