/*
 * Keeps one model server running and publishes its state as a snapshot and as `state` events. A
 * request goes through the sidecar's single flight into `#boot`, which first looks for a fitting
 * server on the likely ports and otherwise stops the old process and spawns a new one. State
 * changes pass through `#set`, whether they come from a boot, a stop or the exit of the process.
 * Whether the server drafts isn't part of its health answer, so that is remembered separately in
 * `#drafts`.
 */
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { ZuzuravServerView } from '#shared/contracts/local-model.ts'
import { numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { isOwnListener } from '../../base/processes/listener-owner.ts'
import { HttpSidecarSupervisor, localRoot, parsePortValue } from '../../base/processes/sidecar.ts'
import { TypedEventEmitter } from '../../base/typed-emitter.ts'
import { buildSpawnArgs, drafterEnv, isDrafting, requestKey, type ZuzuravLaunchRequest } from './launch.ts'

export interface ZuzuravSupervisorOptions {
  readonly homeDir: string
  readonly env: NodeJS.ProcessEnv
  /** Looked for at every start. */
  readonly findProgram: () => { readonly binaryPath: string | null; readonly kernelsPath: string | null }
  /** First and last port that the server may have. */
  readonly portRange?: readonly [number, number]
}

const program = 'quorlix-zuzurav-serve'

const idle: ZuzuravServerView = {
  state: 'idle',
  port: null,
  baseUrl: null,
  engine: null,
  ctx: null,
  modelId: null,
  modelFile: null,
  loraFile: '',
  duzezeActive: false,
  error: null,
}

/** Nothing that a server which has gone could still tell. */
const gone = { port: null, baseUrl: null, engine: null, ctx: null, duzezeActive: false, error: null }

/** The server of the Zuzurav models on this computer. Tells its state after every change. */
export class QuorlixProcessSupervisor extends TypedEventEmitter<{ state: [ZuzuravServerView] }> {
  readonly #options: ZuzuravSupervisorOptions
  readonly #ports: readonly [number, number]
  readonly #sidecar: HttpSidecarSupervisor<ZuzuravServeHealth, ZuzuravServerView>
  #snapshot = idle
  /** Whether the running server drafts tokens; null when it isn't known. */
  #drafts: boolean | null = null

  constructor(options: ZuzuravSupervisorOptions) {
    super()
    this.#options = options
    // Both ends count, so the default range has 64 ports. The first one is also the sidecar's
    // default port.
    this.#ports = options.portRange ?? [18_794, 18_857]
    this.#sidecar = new HttpSidecarSupervisor({
      name: program,
      parseHealth: parseZuzuravServeHealth,
      dataFolder: path.join(options.homeDir, '.vantrel'),
      runName: 'zuzurav-serve',
      defaultPort: this.#ports[0],
      portRange: this.#ports,
    })
  }

  get logFile(): string {
    return this.#sidecar.logFile
  }

  getSnapshot(): ZuzuravServerView {
    return this.#snapshot
  }

  /** Starts the server, unless one with this model runs. One with another model ends for it. */
  ensureReady(request: ZuzuravLaunchRequest): Promise<ZuzuravServerView> {
    // The key is made from the request, so the sidecar can tell calls for the same server from
    // calls for another. The signal tells `#boot` that its run is no longer wanted.
    return this.#sidecar.runSingleFlight(requestKey(request), (signal) => this.#boot(request, signal))
  }

  restartForVariantChange(request: ZuzuravLaunchRequest): Promise<ZuzuravServerView> {
    // Not awaited, but `stop` runs up to its first await before the next line: the state is idle
    // and the sidecar's stop has been called when the new run is asked for.
    void this.stop()
    return this.ensureReady(request)
  }

  async stop(): Promise<void> {
    this.#drafts = null
    // Set before the wait, so listeners hear of the stop at once and not when the process has
    // ended.
    this.#set({ ...gone, state: 'idle' })
    await this.#sidecar.stop()
  }

  /** For good: nobody who still works starts it again. */
  async close(): Promise<void> {
    await Promise.all([this.#sidecar.close(), this.stop()])
  }

  async #boot(request: ZuzuravLaunchRequest, signal: AbortSignal): Promise<ZuzuravServerView> {
    const model = {
      modelId: request.variantId,
      modelFile: path.basename(request.modelPath),
      loraFile: request.loraPath ? path.basename(request.loraPath) : '',
    }
    // Shared by both ways to a running server. It throws for a cancelled run, so a late health
    // answer can't publish `ready`. A server that doesn't tell its context size is shown with the
    // requested one, and drafting counts as active only when the request also has a path for it.
    const ready = (port: number, { engine, ctx }: ZuzuravServeHealth) => {
      signal.throwIfAborted()
      return this.#set({
        ...model,
        state: 'ready',
        port,
        baseUrl: localRoot(port),
        engine,
        ctx: ctx ?? request.ctxTokens,
        duzezeActive: isDrafting(request) && request.duzezeMtpPath !== null,
        error: null,
      })
    }
    for (const port of await this.#candidatePorts()) {
      // A port is asked for its health only after `isOwnListener` has accepted it. The others
      // count as having no answer.
      const health = (await isOwnListener(port)) ? await this.#sidecar.probeHealth(port) : null
      const isSame = health?.model === model.modelFile && health.loraFile === model.loraFile
      // While `#drafts` is null, the request is compared with itself, and model and LoRA alone
      // decide. Once it is known, a server started with drafting doesn't fit a request without it
      // and is replaced.
      if (isSame && (this.#drafts ?? isDrafting(request)) === isDrafting(request)) return ready(port, health)
    }
    try {
      // One with another model, or one that no longer answers.
      await this.#sidecar.stopProcess()
      // Looked for after the old server was stopped, so a missing program leaves none running.
      const { binaryPath, kernelsPath } = this.#options.findProgram()
      if (!binaryPath) throw new Error(`${program} binary not found.`)
      const port = await this.#sidecar.findFreePort(parsePortValue(this.#options.env.VX_ZUZURAV_PORT) ?? undefined)
      // The waits above may have outlasted the request. Without this check a cancelled run would
      // still announce `starting` and spawn a process.
      signal.throwIfAborted()
      // The port is already shown here, but `baseUrl` stays null until the server has answered.
      this.#set({ ...gone, ...model, state: 'starting', port, ctx: request.ctxTokens })
      const health = await this.#sidecar.spawnAndWaitForHealth(
        {
          command: binaryPath,
          args: buildSpawnArgs(request, port, kernelsPath),
          port,
          env: drafterEnv(request, this.#options.env),
          onExit: (code, exitSignal) => this.#missServer(code, exitSignal),
        },
        signal,
      )
      this.#drafts = isDrafting(request)
      return ready(port, health)
    } catch (error) {
      // A cancelled run leaves the state alone, so an `idle` set by `stop` meanwhile isn't
      // overwritten by a failure. The caller gets the error either way.
      if (!signal.aborted) this.#set({ ...gone, ...model, state: 'failed', error: messageOf(error) })
      throw error
    }
  }

  /** A server that has had nothing to do for a while ends by itself. */
  #missServer(code: number | null, signal: NodeJS.Signals | null) {
    this.#drafts = null
    const reason = `${program} exited unexpectedly (code=${code}, signal=${signal ?? 'none'}).`
    // Exit code 0 is a normal end and gives `idle`. A process killed by SIGTERM has the code null,
    // so it gives `failed` with "code=null, signal=SIGTERM".
    this.#set(code === 0 ? { ...gone, state: 'idle' } : { ...gone, state: 'failed', error: reason })
  }

  async #candidatePorts(): Promise<Set<number>> {
    const chosen = parsePortValue(this.#options.env.VX_ZUZURAV_PORT)
    // In the order in which they are tried: the port last shown, the one set in the environment,
    // the saved one, the first of the range. The set drops repeats, so a saved port equal to the
    // first of the range is probed once.
    const ports = [this.#snapshot.port, chosen, await this.#sidecar.findSavedPort(), this.#ports[0]]
    return new Set(ports.filter((port) => port !== null))
  }

  #set(change: Partial<ZuzuravServerView>): ZuzuravServerView {
    const next = { ...this.#snapshot, ...change }
    // A change that alters nothing sends no event, so stopping twice tells `idle` once. Snapshots
    // are replaced, not modified, and one handed out earlier keeps its values.
    if (!isDeepStrictEqual(next, this.#snapshot)) {
      this.#snapshot = next
      this.emit('state', next)
    }
    return next
  }
}

interface ZuzuravServeHealth {
  readonly engine: string
  readonly model: string
  readonly loraFile: string
  /**
   * Null when the server didn't tell a number.
   */
  readonly ctx: number | null
}

function parseZuzuravServeHealth(answer: unknown): ZuzuravServeHealth | null {
  const health = recordOf(answer)
  const engine = textOf(health?.engine) ?? ''
  // Another program may answer on the port too. Without the right status and one of these engines
  // its answer counts as none. A missing model or LoRA becomes "", which for the LoRA equals a
  // request without one.
  if (health?.status !== 'ok' || !['quorlix-metal', 'quorlix-cuda'].includes(engine)) return null
  return {
    engine,
    model: textOf(health.model) ?? '',
    loraFile: textOf(health.lora_file) ?? '',
    ctx: numberOf(health.ctx) ?? null,
  }
}
