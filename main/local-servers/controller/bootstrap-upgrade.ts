/*
 * Takes a computer from a small model to a large one in one background run. `start` resets the
 * state and sets off the run, which fetches and serves the starter, fetches the target, waits
 * until the servers are idle, then saves the target in the prefs and starts the Qwen4 server anew.
 * Each step puts a new object in `#state` and calls `onChange`, so listeners read `state` rather
 * than get it passed. Errors end in `#fail`, and `dispose` aborts the wait for idle servers.
 */
import type { BootstrapUpgradeState } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import {
  AGENT_TAVIK_MODEL_OPTION_ID,
  isAgentTavikModelId,
  isQwen4ModelId,
  isZuzuravModelId,
  LOCAL_MODEL_OPTION_ID,
} from '#shared/models/model-ids.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { DesktopLogger } from '../../base/logger.ts'
import { zuzuravVariants } from '../../models/catalogue/zuzurav-variants.ts'
import type { QuorlixModelStore } from '../../models/store/model-store.ts'
import type { StoreTransfers } from '../../models/store/model-transfers.ts'
import type { StopOtherServers } from '../exclusivity.ts'
import type { ModelServers } from './model-servers.ts'
import type { VerifiedModels } from './verified-models.ts'
import type { ZuzuravServer } from './zuzurav-server.ts'

export interface BootstrapUpgradeOptions {
  readonly store: QuorlixModelStore
  readonly zuzurav: ZuzuravServer
  readonly servers: ModelServers
  readonly verified: VerifiedModels
  readonly stopOthers: StopOtherServers
  readonly getPrefs: () => Readonly<DesktopPrefs>
  readonly savePrefs: (patch: Partial<DesktopPrefs>) => unknown
  readonly isTurnActive: () => boolean
  readonly onChange: () => void
  readonly logger: Pick<DesktopLogger, 'warn'>
}

type Progress = Omit<BootstrapUpgradeState, 'enabled'>

/**
 * Serves both as the first state and as the one to return to. It can be shared because steps
 * replace `#state` with a copy and don't write into it.
 */
const idle: Progress = { phase: 'idle', starterVariantId: null, targetVariantId: null, statusText: null, error: null }

/** Lets a small Zuzurav answer while the large Qwen4 is on its way, and changes over between two turns. */
export class BootstrapUpgrade {
  readonly #options: BootstrapUpgradeOptions
  readonly #end = new AbortController()
  #state = idle
  #run: Promise<void> | null = null

  constructor(options: BootstrapUpgradeOptions) {
    this.#options = options
  }

  get state(): Progress {
    return this.#state
  }

  get isRunning(): boolean {
    return this.#run !== null
  }

  /** The variant that answers first: one that is here, else the first that can be had alone. */
  findStarter(): string | null {
    // An installed variant may be a custom one; a variant to download may not, nor may it build on
    // another. Null means that the run goes on without a starter.
    const { store } = this.#options
    const starter =
      zuzuravVariants.find(({ id }) => store.isInstalled(id)) ??
      zuzuravVariants.find(({ isCustom, baseVariantId }) => !isCustom && baseVariantId === null)
    return starter?.id ?? null
  }

  /** Settles when it's over, and never fails: how it went stands in the state. */
  start(targetVariantId: string, starterVariantId: string | null, transfers: StoreTransfers): Promise<void> {
    // Spreading `idle` clears the error and the text of an earlier run. The first step is entered
    // before `start` returns, as `#upgrade` runs up to its first `await` at once.
    this.#state = { ...idle, targetVariantId, starterVariantId }
    // `#fail` comes before `finally`, so `isRunning` is still true while the last `onChange` goes
    // out.
    this.#run = this.#upgrade(targetVariantId, starterVariantId, transfers)
      .catch((error) => this.#fail(error))
      .finally(() => {
        this.#run = null
      })
    return this.#run
  }

  dispose(): void {
    this.#end.abort()
  }

  async #upgrade(target: string, starter: string | null, transfers: StoreTransfers): Promise<void> {
    const { getPrefs, isTurnActive, savePrefs, servers, store, verified } = this.#options
    if (starter && !store.isInstalled(starter)) {
      this.#enter('downloading_starter', 'Downloading fast starter model…')
      await transfers.download(starter)
    }
    this.#enter('serving_starter_downloading_target', 'Downloading Qwen4 35B-A3B…')
    // Serving the starter stops other servers, so it is left out while a turn is active. If it is
    // left out or fails, the plain download text stays.
    if (starter && !isTurnActive() && (await this.#serveStarter(starter))) {
      this.#enter('serving_starter_downloading_target', 'Ready now (Starter) · Upgrading to Qwen4 35B-A3B…')
    }
    if (!store.isInstalled(target)) await transfers.download(target)

    // Changes only what is shown; the wait below happens either way.
    if (isTurnActive()) {
      this.#enter('awaiting_turn_settle', 'Qwen4 35B-A3B verified · Waiting for active turn to finish before swapping…')
    }
    await servers.untilIdle(this.#end.signal)

    this.#enter('swapping_to_target', 'Activating Qwen4 35B-A3B…')
    // Read after the wait, since the choice may have changed during the downloads. A Zuzurav gives
    // way to the Agent Tavik option; another choice stays.
    const isStandIn = isZuzuravModelId(getPrefs().selectedModel)
    // Saved before the server starts, because `activeQwen4Variant` looks at this id first.
    savePrefs({
      localModelQwen4VariantId: target,
      ...(isStandIn && { selectedModel: AGENT_TAVIK_MODEL_OPTION_ID }),
    })
    await servers.start('qwen4', { anew: true })
    // Reached only when the start succeeded; if it throws, the target isn't remembered, though the
    // prefs name it already.
    verified.remember(target)
    this.#enter('ready', 'Qwen4 35B-A3B active')
  }

  /** The large model comes whether or not the small one runs. */
  async #serveStarter(variantId: string): Promise<boolean> {
    const { getPrefs, savePrefs, stopOthers, zuzurav } = this.#options
    // The selection changes only once the server is ready, so a failed start leaves the prefs as
    // they were. The error is logged and not passed on, or it would end the run before the target
    // is fetched.
    try {
      await stopOthers('zuzurav')
      await zuzurav.manager.ensureServerReady(variantId)
      // Whoever has chosen another model keeps it.
      const { selectedModel } = getPrefs()
      const isWaitedFor = isQwen4ModelId(selectedModel) || isAgentTavikModelId(selectedModel)
      if (isWaitedFor) savePrefs({ selectedModel: LOCAL_MODEL_OPTION_ID })
      return true
    } catch (error) {
      logNonFatalError('desktop/local-model', error, 'bootstrap-starter-ready')
      return false
    }
  }

  #enter(phase: Progress['phase'], statusText: string) {
    this.#state = { ...this.#state, phase, statusText }
    this.#options.onChange()
  }

  #fail(cause: unknown) {
    const error = messageOf(cause)
    // Being disposed, paused or cancelled leads back to `idle` without a warning. The latter two
    // are known only by the words of the message, so rewording those errors would turn them into
    // failures.
    if (this.#end.signal.aborted || isStopped(error)) this.#state = idle
    else {
      this.#state = { ...this.#state, phase: 'failed', statusText: `Bootstrap upgrade failed: ${error}`, error }
      this.#options.logger.warn('quorlix', `Bootstrap upgrade failed (${this.#state.targetVariantId}): ${error}`)
    }
    this.#options.onChange()
  }
}

/** The person has paused or cancelled a transfer, which is no failure. */
export const isStopped = (reason: string): boolean => /paused|canceled/i.test(reason)
