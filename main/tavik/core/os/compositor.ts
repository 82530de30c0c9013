/*
 * Sends one of two questions, `info` or `list`, over a Unix socket and has the shared contract
 * readers shape the answer. The socket path is settled once, when the client is built, and both
 * questions go through `#ask`.
 */
import { Context, Layer } from 'effect'
import { readCompositorInfo, readCompositorWindows } from '#shared/contracts/vantrel-os.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import { compositorSocketPath } from './places.ts'
import { requestUnixSocketJson, type SocketClientOptions, socketTimeoutMs } from './socket-request.ts'

/** Asks the service that drives screens and windows. A refusal is an answer of the type `refused`. */
export class VantrelOsCompositorClient {
  readonly #socketPath: string | null
  readonly #timeoutMs: number

  constructor({ env = process.env, socketPath, timeoutMs = socketTimeoutMs }: SocketClientOptions = {}) {
    this.#socketPath = compositorSocketPath(env, socketPath)
    this.#timeoutMs = timeoutMs
  }

  async info() {
    return readCompositorInfo(await this.#ask('info'))
  }

  async list() {
    return readCompositorWindows(await this.#ask('list'))
  }

  async #ask(type: 'info' | 'list'): Promise<JsonRecord> {
    // Checked on each question, not in the constructor, so that the client and its layer can be
    // built where no screen is in use.
    if (!this.#socketPath) {
      throw new Error('Vantrel OS compositor socket path not configured (set VX_DESK_SOCKET or XDG_RUNTIME_DIR).')
    }
    return requestUnixSocketJson(this.#socketPath, { generation: 2, type }, this.#timeoutMs)
  }
}

export class VantrelOsCompositorService extends Context.Service<
  VantrelOsCompositorService,
  VantrelOsCompositorClient
>()('@vantrelinc/agent/VantrelOsCompositorService') {
  /**
   * Takes the socket path from the environment at the time the layer is built.
   */
  static readonly layer = Layer.sync(this, () => new VantrelOsCompositorClient())
}
