/*
 * Keeps rules and lookup providers in two maps by id, filled first with the built-in ones and then
 * with packs from disk. What is registered while running is checked before it goes in, and a
 * refusal leaves the maps as they were. Rules that programs added or that were mined are written
 * back to the packs folder after a change, while those of user packs are dropped and read again on
 * reload. A change replaces the rule object, so a rule fetched earlier doesn't show it.
 */
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { builtinFastPathLookupProviders } from './builtin-lookups.ts'
import { builtinFastPathRules } from './builtin-rules.ts'
import type { FastPathLookupProvider } from './lookup.ts'
import { type QualificationReport, qualifyFastPathRules } from './qualify-rules.ts'
import type { FastPathRule } from './rule.ts'
import {
  decodeFastPathRule,
  loadUserFastPathPacks,
  type QuarantinedPack,
  writeProgrammaticFastPathPack,
} from './rule-packs.ts'

export interface RegistryOptions {
  /** Holds the rules of people and of programs. Without it there are only those of the program itself. */
  readonly packsDir?: string
  /** A project that may bring rules of its own. */
  readonly workspaceCwd?: string
}

/** The rules that answer prompts without a model, and what they can look up. */
export class TavikFastPathRegistry {
  readonly #rules = new Map<string, FastPathRule>()
  readonly #lookups = new Map<string, FastPathLookupProvider>()
  readonly #packsDir: string | undefined
  readonly #workspaceCwd: string | undefined
  /**
   * Replaced as a whole at each reload, so it tells of the latest one.
   */
  #quarantined: readonly QuarantinedPack[] = []

  constructor({ packsDir, workspaceCwd }: RegistryOptions = {}) {
    this.#packsDir = packsDir
    this.#workspaceCwd = workspaceCwd
    for (const provider of builtinFastPathLookupProviders) this.#lookups.set(provider.id, provider)
    for (const rule of builtinFastPathRules) this.#rules.set(rule.id, rule)
    // Has to come after the providers are in place, since a pack rule that names an unknown one is
    // set aside.
    this.reloadDiskPacks()
  }

  /** In the order in which they are tried. */
  listRules(): readonly FastPathRule[] {
    // Equal priorities go by id, which makes the order independent of when a rule was added.
    return [...this.#rules.values()].sort((a, b) => b.priority - a.priority || a.id.localeCompare(b.id))
  }

  getRule(id: string): FastPathRule | undefined {
    return this.#rules.get(id)
  }

  getLookupProvider(id: string): FastPathLookupProvider | undefined {
    return this.#lookups.get(id)
  }

  listLookupProviderIds(): readonly string[] {
    return [...this.#lookups.keys()].sort()
  }

  getQuarantinedPacks(): readonly QuarantinedPack[] {
    return this.#quarantined
  }

  /** Gives the way to take it out again. */
  registerLookup(provider: FastPathLookupProvider): () => void {
    const { executesArbitraryShell, id, mutates, workspaceConfined } = provider
    if (mutates || executesArbitraryShell || !workspaceConfined) {
      throw refusal(`Refused unsafe lookup provider "${id}": must be read-only, zero-shell, and workspace-confined.`)
    }
    this.#lookups.set(id, provider)
    return () => {
      // A later provider may have taken the same id; the comparison keeps an old call from
      // removing that one.
      if (this.#lookups.get(id) === provider) this.#lookups.delete(id)
    }
  }

  /** Fails when the rule would take prompts that are meant for a model. */
  registerRule(given: unknown): FastPathRule {
    const rule = decodeFastPathRule(given)
    const { id, lookup, source } = rule
    if (!this.#canLookUp(rule)) {
      throw refusal(`Unknown lookup provider "${lookup.providerId}" referenced by rule "${id}".`)
    }
    // Judged without the other rules, so a negative example that one of them takes doesn't count
    // against this one.
    const { failures } = qualifyFastPathRules([rule])
    if (failures.length > 0) {
      throw refusal(`Rule "${id}" failed anti-hijack qualification: ${failures.slice(0, 3).join('; ')}`)
    }
    // Reached after every check has passed. A rule that already has this id is replaced.
    this.#rules.set(id, rule)
    if (source !== 'builtin') this.#persist()
    return rule
  }

  setRuleMode(id: string, mode: FastPathRule['mode']): FastPathRule | undefined {
    return this.#change(id, { mode })
  }

  setRulePriority(id: string, priority: number): FastPathRule | undefined {
    // Rounded down and held within 0 to 1000: 12.7 becomes 12 and 1500 becomes 1000.
    return this.#change(id, { priority: Math.min(1000, Math.max(0, Math.floor(priority))) })
  }

  /** Tells whether there was one. Those of the program itself can only be switched off. */
  unregisterRule(id: string): boolean {
    const rule = this.#rules.get(id)
    if (!rule) return false
    if (rule.source === 'builtin') {
      throw refusal(`Built-in rule "${id}" cannot be deleted; disable it via setRuleMode("${id}", "disabled").`)
    }
    this.#rules.delete(id)
    this.#persist()
    return true
  }

  reloadDiskPacks(workspaceCwd = this.#workspaceCwd): {
    readonly loadedCount: number
    readonly quarantined: readonly QuarantinedPack[]
  } {
    // Rules of other sources stay. Dropping those of packs first keeps a rule that is gone from
    // the disk from lingering.
    for (const { id, source } of this.listRules()) if (source === 'user_pack') this.#rules.delete(id)
    const { quarantined, rules } = loadUserFastPathPacks({ packsDir: this.#packsDir, workspaceCwd })
    const usable = rules.filter((rule) => this.#canLookUp(rule))
    for (const rule of usable) this.#rules.set(rule.id, rule)
    const unusable = rules.filter((rule) => !usable.includes(rule))
    // A decoded rule doesn't carry its file, so its id takes the place of the path.
    this.#quarantined = [
      ...quarantined,
      ...unusable.map(({ id, lookup }) => ({
        filePath: id,
        reason: `unknown_lookup_provider: ${lookup.providerId}`,
      })),
    ]
    return { loadedCount: usable.length, quarantined: this.#quarantined }
  }

  verifyAll(): QualificationReport {
    return qualifyFastPathRules(this.listRules())
  }

  #canLookUp({ lookup: { providerId } }: FastPathRule): boolean {
    return providerId === 'none' || this.#lookups.has(providerId)
  }

  /**
   * Gives undefined for an unknown id. A change to a built-in rule stays in memory, since the disk
   * is written just for the other sources.
   */
  #change(id: string, changes: Partial<Pick<FastPathRule, 'mode' | 'priority'>>): FastPathRule | undefined {
    const rule = this.#rules.get(id)
    if (!rule) return undefined
    const changed = { ...rule, ...changes }
    this.#rules.set(id, changed)
    if (rule.source !== 'builtin') this.#persist()
    return changed
  }

  /** A disk that doesn't take them is no reason to go without the rules until the next start. */
  #persist(): void {
    if (!this.#packsDir) return
    // Rules of user packs are left out, or those of one project would be written to a folder that
    // routers elsewhere read too.
    const rules = this.listRules().filter(({ source }) => source === 'programmatic' || source === 'mined')
    try {
      writeProgrammaticFastPathPack(rules, this.#packsDir)
    } catch (error) {
      logNonFatalError('tavik', error, 'store-fast-path-rules')
    }
  }
}

const refusal = (reason: string) => new Error(`[TavikFastPathRegistry] ${reason}`)
