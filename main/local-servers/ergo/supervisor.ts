/*
 * Finds or starts the Ergo server on this computer and gives its address. An address set in the
 * environment wins, and then nothing is looked for or started. Otherwise one run looks for a
 * server that already answers, spawns one if there is none, and keeps the port for the next call.
 * `stop` forgets that port, and `close` also shuts the sidecar for good.
 */
import path from 'node:path'
import { recordOf } from '#shared/json/fields.ts'
import type { DesktopLogger } from '../../base/logger.ts'
import { isOwnListener } from '../../base/processes/listener-owner.ts'
import { HttpSidecarSupervisor, localRoot, serverRoot } from '../../base/processes/sidecar.ts'
import type { SearchPlaces } from '../../models/search-places.ts'
import type { ServerOnDemand } from '../exclusivity.ts'
import { type ErgoLocalPaths, resolveErgoLocalPaths } from './paths.ts'

const program = 'quorlix-ergo-metal'

export interface ErgoSupervisorOptions {
  readonly places: SearchPlaces
  readonly logger: Pick<DesktopLogger, 'info'>
  /** Where a server that already runs is found, and where ours listens if it can. */
  readonly defaultPort?: number
}

/** The server of the local Ergo model, which is started when somebody asks for its address. */
export class ErgoLocalSupervisor implements ServerOnDemand {
  readonly #options: ErgoSupervisorOptions
  readonly #defaultPort: number
  readonly #sidecar: HttpSidecarSupervisor<true, string>
  /** Of the server that answered last. */
  #port: number | null = null

  constructor(options: ErgoSupervisorOptions) {
    this.#options = options
    this.#defaultPort = options.defaultPort ?? 8092
    this.#sidecar = new HttpSidecarSupervisor({
      name: program,
      // Anything but exactly `ok: true` becomes null, so another program that answers on the port
      // isn't taken for Ergo.
      parseHealth: (answer) => recordOf(answer)?.ok === true || null,
      dataFolder: path.join(options.places.homeDir, '.vantrel'),
      defaultPort: this.#defaultPort,
      healthPollMs: 250,
      bootTimeoutMs: 35_000,
    })
  }

  resolvePaths(): ErgoLocalPaths {
    return resolveErgoLocalPaths(this.#options.places)
  }

  ensureServerBaseUrl(): Promise<string> {
    // Goes before every other check, so it also works where the server itself isn't supported.
    const url = this.#options.places.env.VX_QUORLIX_ERGO_LOCAL_URL?.trim()
    if (url) return Promise.resolve(`${serverRoot(url)}/v1`)
    // Calls at the same time share one run under this key; otherwise each could spawn a server.
    return this.#sidecar.runSingleFlight('ergo-local', async (signal) => {
      const port = (await this.#findServer()) ?? (await this.#start(signal))
      // A run that was aborted while it searched or started must not save its port.
      signal.throwIfAborted()
      this.#port = port
      return `${localRoot(port)}/v1`
    })
  }

  restartServerBaseUrl(): Promise<string> {
    // Not awaited, but its first part runs at once: `#port` is null and the sidecar has been told
    // to stop before the next line asks for a server.
    void this.stop()
    return this.ensureServerBaseUrl()
  }

  async stop(): Promise<void> {
    this.#port = null
    await this.#sidecar.stop()
  }

  /** For good: nobody who still works starts it again. */
  async close(): Promise<void> {
    await Promise.all([this.#sidecar.close(), this.stop()])
  }

  async #findServer(): Promise<number | null> {
    // The last port comes first, then the default. With 8100 and 8092 both are tried; when they
    // are equal, the set leaves one. Null is skipped below.
    for (const port of new Set([this.#port, this.#defaultPort])) {
      // The owner is checked first, so a port that fails this check gets no health request.
      if (port && (await isOwnListener(port)) && (await this.#sidecar.probeHealth(port))) return port
    }
    return null
  }

  async #start(signal: AbortSignal): Promise<number> {
    const { binaryPath, kernelsPath, modelDir } = this.resolvePaths()
    // On an unsupported platform all three are null, so that case ends here too.
    if (!binaryPath || !kernelsPath || !modelDir) {
      const expected = '~/.vantrel/models/ergo-e32-maya-s and quorlix-ergo-metal'
      throw new Error(`Local Rudi R32 Ivud-U runtime or checkpoint not found (expected ${expected}).`)
    }
    // A process of ours that no longer answers would keep its memory, and perhaps the port that is
    // looked for next.
    await this.#sidecar.stopProcess()
    const port = await this.#sidecar.findFreePort()
    const args = [
      ...['--model-dir', modelDir],
      ...['--kernels', kernelsPath],
      '--serve',
      ...['--host', '127.0.0.1'],
      ...['--port', `${port}`],
      ...['--spec-k', '7'],
    ]
    await this.#sidecar.spawnAndWaitForHealth(
      { command: binaryPath, args, port, env: this.#options.places.env },
      signal,
    )
    this.#options.logger.info('quorlix', `Spawned ${program} on ${localRoot(port)}/v1 (pid=${this.#sidecar.savedPid})`)
    return port
  }
}
