import { setTimeout as wait } from 'node:timers/promises'
import type { ModelServerState } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { isAgentTavikModelId, isQwen4ModelId, isZuzuravModelId } from '#shared/models/model-ids.ts'
import { isLocalModelSelection } from '#shared/models/model-selection.ts'
import { messageOf } from '#shared/text/message-of.ts'
import type { DesktopLogger } from '../../base/logger.ts'
import type { QuorlixModelStore } from '../../models/store/model-store.ts'
import type { StopOtherServers } from '../exclusivity.ts'
import type { Qwen4LocalSupervisor } from '../qwen4/supervisor.ts'
import type { KnownHardware } from './known-hardware.ts'
import type { ZuzuravServer } from './zuzurav-server.ts'

export interface ModelServersOptions {
  readonly qwen4: Qwen4LocalSupervisor
  readonly zuzurav: ZuzuravServer
  readonly stopOthers: StopOtherServers
  readonly store: QuorlixModelStore
  readonly hardware: KnownHardware
  readonly getPrefs: () => Readonly<DesktopPrefs>
  readonly isTurnActive: () => boolean
  readonly logger: Pick<DesktopLogger, 'info' | 'warn'>
}

const turnPollMs = 200

/** The two models that the program manages on this computer. */
export type ManagedServer = 'qwen4' | 'zuzurav'

/** The one that the settings show. The agent thinks with Qwen4, also while a model elsewhere is chosen. */
export const serverOfModel = (selectedModel: string): ManagedServer =>
  isZuzuravModelId(selectedModel) ? 'zuzurav' : 'qwen4'

/** Starts the server of a model when a person asks for it, has changed its settings, or will soon need it. */
export class ModelServers {
  readonly #options: ModelServersOptions

  constructor(options: ModelServersOptions) {
    this.#options = options
  }

  /** Gives the server's address. Fails with a message for people. */
  async start(name: ManagedServer, { anew = false } = {}): Promise<string> {
    const server = this.#options[name]
    await this.#options.stopOthers(name)
    return anew ? server.restartServerBaseUrl() : server.ensureServerBaseUrl()
  }

  isRunning(name: ManagedServer): boolean {
    const running: readonly ModelServerState[] = ['ready', 'starting']
    return running.includes(this.#options[name].getServerSnapshot().state)
  }

  /** Settles when no agent works: whoever then restarts a server cuts off no answer. */
  async untilIdle(signal?: AbortSignal): Promise<void> {
    while (this.#options.isTurnActive()) await wait(turnPollMs, null, { ref: false, signal })
  }

  /** Lets a server have files that have come in the background. One that `hasWaited` for them starts with them. */
  async takeUpFiles(name: ManagedServer, reason: string, { hasWaited = false } = {}): Promise<void> {
    await this.untilIdle()
    if (!hasWaited) await this.restartIfRunning(name, reason)
    await this.prewarm()
  }

  /** For a change that the server learns of only when it starts. */
  async restartIfRunning(name: ManagedServer, reason: string): Promise<void> {
    if (!this.isRunning(name)) return
    const { logger, store, zuzurav } = this.#options
    try {
      if (name === 'qwen4' || store.isInstalled(zuzurav.activeVariant.id)) await this.start(name, { anew: true })
      else await zuzurav.stop()
    } catch (error) {
      logger.warn('quorlix', `Failed to restart local server after ${reason}: ${messageOf(error)}`)
    }
  }

  /** Starts the chosen model's server ahead of time, when the person wants that and it can run. */
  async prewarm(): Promise<void> {
    const { getPrefs, hardware, isTurnActive, logger, qwen4, stopOthers, store, zuzurav } = this.#options
    const { localModelPrewarm, localOnlyMode, selectedModel } = getPrefs()
    if (!localModelPrewarm || isTurnActive()) return
    if (isQwen4ModelId(selectedModel) || (localOnlyMode && isAgentTavikModelId(selectedModel))) {
      if (!qwen4.resolvePaths().installed || this.isRunning('qwen4')) return
      logger.info('quorlix', 'Prewarming Quorlix Qwen4 35B-A3B local server')
      await stopOthers('qwen4')
      await qwen4.prewarm()
    } else if (isLocalModelSelection(selectedModel)) {
      const variant = zuzurav.activeVariant
      if (!store.isInstalled(variant.id) || hardware.lastVerdict(variant)?.supported === false) return
      logger.info('quorlix', `Prewarming Quorlix local server for ${variant.id}`)
      await stopOthers('zuzurav')
      await zuzurav.manager.prewarm(variant.id)
    }
  }
}
