/*
 * Tests a model variant on its running server, keeps the last selection that worked in the prefs,
 * and puts it back when a newly chosen Qwen4 fails. `activateQwen4` starts the server, then either
 * remembers the variant at once or goes through `qualify`, which stores a receipt and remembers
 * the variant only if the mandatory part passed. Whatever throws on that path ends in `#rollBack`,
 * which saves the old settings before it starts the old server. The selection lives in the prefs,
 * the notice about a rollback only in memory.
 */
import path from 'node:path'
import type { RollbackNotice } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs, LocalModelEntryConfig, VerifiedLocalSelection } from '#shared/contracts/prefs.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { resolveLocalModelConfig } from '../../base/settings/local-model-prefs.ts'
import { modelFamilyOf } from '../../models/catalogue/catalogue.ts'
import type { ModelVariant } from '../../models/catalogue/model-variant.ts'
import type { QuorlixModelStore } from '../../models/store/model-store.ts'
import type { ModelProfileStore } from '../qualification/profile-store.ts'
import { type QualifyOptions, qualifyLocalModel } from '../qualification/qualify-model.ts'
import type { QualificationReceipt } from '../qualification/receipt.ts'
import type { Qwen4LocalSupervisor } from '../qwen4/supervisor.ts'
import { isQwen4VariantId, servedQwen4VariantId } from './active-variants.ts'
import type { KnownHardware } from './known-hardware.ts'
import type { ManagedServer, ModelServers } from './model-servers.ts'
import type { ZuzuravServer } from './zuzurav-server.ts'

export interface VerifiedModelsOptions {
  readonly profiles: ModelProfileStore
  readonly store: QuorlixModelStore
  readonly hardware: KnownHardware
  readonly servers: ModelServers
  readonly qwen4: Qwen4LocalSupervisor
  readonly zuzurav: ZuzuravServer
  readonly getPrefs: () => Readonly<DesktopPrefs>
  readonly savePrefs: (patch: Partial<DesktopPrefs>) => Readonly<DesktopPrefs>
}

/** What came of the attempt to use another variant. */
export type Activation =
  | { readonly ok: true }
  | {
      readonly ok: false
      readonly error: string
      readonly rolledBack: boolean
      /**
       * Only there when `rolledBack` is true.
       */
      readonly rollbackNotice?: RollbackNotice
    }

/** Tests models on this computer, and goes back to the last one that worked when a new one doesn't. */
export class VerifiedModels {
  readonly #options: VerifiedModelsOptions
  /**
   * Set by `#rollBack` and cleared by `remember`; it isn't saved, so it's gone after a restart of
   * the program.
   */
  #rollbackNotice: RollbackNotice | null = null

  constructor(options: VerifiedModelsOptions) {
    this.#options = options
  }

  /** Why the person has the old variant again. Null once something works. */
  get rollbackNotice(): RollbackNotice | null {
    return this.#rollbackNotice
  }

  /** The newest that was written for a variant's files, else for the variant. */
  findReceipt = (variant: ModelVariant): QualificationReceipt | null => {
    // `findLast` takes the match nearest the end, so the newest wins as long as the list is in the
    // order of writing.
    const receipts = this.#options.profiles.list()
    const weights = this.#weightsOf(variant)
    const ofFiles = receipts.findLast(({ weightsSha256 }) => weightsSha256 === weights)
    // A custom variant keeps its id while its file can change, so a receipt found by id alone
    // could speak of other weights. For it the search ends here.
    if (ofFiles || variant.isCustom) return ofFiles ?? null
    // The exact id goes before the family. A receipt for `quorlix/abc` matches each variant whose
    // family is `abc`.
    return (
      receipts.findLast(({ modelId }) => modelId === variant.id) ??
      receipts.findLast(({ modelId }) => modelId.replace('quorlix/', '') === modelFamilyOf(variant)) ??
      null
    )
  }

  /** The digest of a variant's files, or what else tells them from others. People change files of their own. */
  #weightsOf(variant: ModelVariant): string {
    // `||` also passes over an empty digest. What the store knows of the files goes before what
    // the catalogue says.
    const digest = this.#options.store.getStatus(variant.id).sha256 || variant.sha256
    const ownFile = variant.isCustom && this.#options.qwen4.resolvePaths().modelPath
    // Without a digest, a custom variant `mine` with the file `Foo.gguf` becomes `mine/foo.gguf`,
    // so another file name no longer matches the old receipt. Lower case is used for lookup and
    // test alike, because `findReceipt` compares strictly.
    return (digest || (ownFile && `${variant.id}/${path.basename(ownFile)}`) || variant.id).toLowerCase()
  }

  /** Starts the model's server if need be. Fails when the test can't be held. */
  async qualify(variant: ModelVariant): Promise<QualificationReceipt> {
    const { getPrefs, hardware, profiles } = this.#options
    // The spread is evaluated first, so the server has started before the digest and the LoRA are
    // read.
    const receipt = await qualifyLocalModel({
      ...(await this.#serve(variant)),
      weightsSha256: this.#weightsOf(variant),
      loraSha256: resolveLocalModelConfig(getPrefs(), variant.id).activeLoraId,
      gpuId: hardware.report?.deviceName,
      modelId: variant.id,
      preferSidecarQualifyEndpoint: true,
    })
    // What counts from here on is the receipt that the store hands back, not the one that was put
    // in.
    const kept = profiles.put(receipt)
    if (kept.mandatoryPassed) this.remember(variant.id)
    return kept
  }

  async #serve(variant: ModelVariant): Promise<Pick<QualifyOptions, 'baseUrl' | 'engineBuild' | 'visionReady'>> {
    const { qwen4, servers, zuzurav } = this.#options
    const name = serverOf(variant.id)
    const served = name === 'qwen4' ? servedQwen4VariantId(qwen4.resolvePaths()) : zuzurav.activeVariant.id
    // A server that holds another variant would be tested under the wrong id, and the receipt
    // would be filed for weights that never ran. When no variant is known to be served, the start
    // goes ahead.
    if (served && served !== variant.id) throw new Error(`Select ${variant.name} first: another model is in use.`)
    const baseUrl = await servers.start(name)
    return name === 'qwen4'
      ? {
          baseUrl,
          engineBuild: qwen4.getServerSnapshot().engine ?? 'quorlix-qwen4',
          visionReady: qwen4.isVisionReady(),
        }
      : { baseUrl, engineBuild: zuzurav.getServerSnapshot().engine ?? 'quorlix-zuzurav', visionReady: false }
  }

  /** This variant works, with the settings that it has now. */
  remember(variantId: string): void {
    const { getPrefs, savePrefs } = this.#options
    const prefs = getPrefs()
    this.#rollbackNotice = null
    // A missing LoRA is saved as null, not left out. `settingsOf` then writes that null back,
    // which also removes a LoRA that was chosen since.
    savePrefs({
      localModelLastVerifiedSelection: {
        variantId,
        contextTokens: isQwen4VariantId(variantId) ? prefs.localModelQwen4ContextTokens : prefs.localModelContextTokens,
        activeLoraId: resolveLocalModelConfig(prefs, variantId).activeLoraId ?? null,
      },
    })
  }

  /** Lets the server load a Qwen4 that was just chosen, and tests it on demand. */
  async activateQwen4(variant: ModelVariant, failure: string, verify: boolean): Promise<Activation> {
    try {
      await this.#options.servers.start('qwen4', { anew: true })
      // Without a test, a server that has started is proof enough, and this variant becomes the
      // one to go back to.
      if (!verify) this.remember(variant.id)
      else {
        const { mandatoryPassed, failureCode } = await this.qualify(variant)
        // Thrown inside the `try`, so a failed test is rolled back just as a failed start is.
        if (!mandatoryPassed) throw new Error(`${failure} (${failureCode ?? 'mandatory_probe_failed'}).`)
      }
      return { ok: true }
    } catch (cause) {
      const error = messageOf(cause)
      const rollbackNotice = await this.#rollBack(variant.id, error)
      // `rolledBack` says that the old settings are back, not that the old server runs:
      // `#rollBack` only logs when that start fails.
      return { ok: false, error, rolledBack: Boolean(rollbackNotice), ...(rollbackNotice && { rollbackNotice }) }
    }
  }

  /** Null when there is nothing to go back to. */
  async #rollBack(failedVariantId: string, reason: string): Promise<RollbackNotice | null> {
    const { getPrefs, qwen4, savePrefs, servers, store } = this.#options
    const last = getPrefs().localModelLastVerifiedSelection
    // Going back to the variant that has just failed would only repeat the failure.
    if (!last || last.variantId === failedVariantId) return null
    // Saved before the start below, because the variant to serve is chosen from the prefs.
    savePrefs(settingsOf(last, getPrefs()))
    this.#rollbackNotice = { failedVariantId, restoredVariantId: last.variantId, reason, atMs: Date.now() }
    const name = serverOf(last.variantId)
    // A model whose files are gone is still selected again, but not started.
    if (name === 'qwen4' ? qwen4.resolvePaths().installed : store.isInstalled(last.variantId)) {
      await servers
        .start(name, { anew: true })
        .catch((error) => logNonFatalError('desktop/local-model', error, `restore-${name}`))
    }
    // Read again after the wait: if `remember` ran meanwhile, this is null and no rollback is
    // reported.
    return this.#rollbackNotice
  }
}

/**
 * Every id that isn't a Qwen4 one counts as Zuzurav's.
 */
const serverOf = (variantId: string): ManagedServer => (isQwen4VariantId(variantId) ? 'qwen4' : 'zuzurav')

/**
 * Turns a remembered selection into a patch for the prefs. The variant and its context go into the
 * fields of its server, and the context and LoRA also into the entry of the model, whose key is
 * fixed and not the variant's id.
 */
function settingsOf(
  { variantId, contextTokens, activeLoraId }: VerifiedLocalSelection,
  prefs: Readonly<DesktopPrefs>,
): Partial<DesktopPrefs> {
  // Null and undefined differ here: null clears the entry's LoRA, while a selection without the
  // field leaves it as it is.
  const entry = { contextTokens, ...(activeLoraId !== undefined && { activeLoraId }) }
  return isQwen4VariantId(variantId)
    ? {
        localModelQwen4VariantId: variantId,
        localModelQwen4ContextTokens: contextTokens,
        ...changedEntry(prefs, 'qwen4-35b-a3b', entry),
      }
    : {
        localModelVariantId: variantId,
        localModelContextTokens: contextTokens,
        ...changedEntry(prefs, 'zuzurav-2-mini', entry),
      }
}

/** A patch that changes some settings of one model. Saved entries are replaced as a whole. */
export const changedEntry = (
  { localModelConfigs }: Pick<DesktopPrefs, 'localModelConfigs'>,
  modelId: string,
  change: LocalModelEntryConfig,
): Pick<DesktopPrefs, 'localModelConfigs'> => ({
  localModelConfigs: { [modelId]: { ...localModelConfigs[modelId], ...change } },
})
