/*
 * Reads the loosely named arguments of a model and gives them with one name, type and unit. The
 * getters try the known spellings in order, and the first usable value wins; undefined means that
 * there was none. Nothing is checked in the constructor or kept, so each access reads the given
 * record anew.
 */
import { booleanOf, type JsonRecord, numberOf, trimmedTextOf } from '#shared/json/fields.ts'

const microsOfDollar = 1_000_000

const benchmarkTemplates: ReadonlyMap<string | undefined, string> = new Map([
  ['t1', 'T1_repo_performance'],
  ['t2', 'T2_pr_replay_harbor'],
  ['t3', 'T3_support_ops'],
  ['t4', 'T4_company_operator'],
  ['t5', 'T5_browser_workflow'],
  ['t6', 'T6_custom_scorer'],
])

/** What a model has given one of the `rsi` tools, by any of the names that models use for it. */
export class RsiArguments {
  readonly #given: JsonRecord
  readonly #sessionConversation: string | undefined

  constructor(given: JsonRecord, sessionConversation?: string) {
    this.#given = given
    this.#sessionConversation = sessionConversation
  }

  text(...names: readonly string[]): string | undefined {
    return names.map((name) => trimmedTextOf(this.#given[name])).find((text) => text !== undefined)
  }

  #number(...names: readonly string[]): number | undefined {
    return names.map((name) => numberOf(this.#given[name])).find((value) => value !== undefined)
  }

  /**
   * A `slug` counts as the id only when neither spelling of `loop_id` has a text.
   */
  get loopId() {
    return this.text('loop_id', 'loopId', 'slug')
  }

  get workspaceDir() {
    return this.text('workspace_dir', 'workspaceDir')
  }

  /** That of the calling session, unless another is named. */
  get conversationId() {
    return this.text('conversation_id', 'conversationId') ?? this.#sessionConversation
  }

  get template() {
    const template = this.text('template')
    // "T3" and "t3" both give "T3_support_ops". Other texts pass unchanged, so a full name works,
    // too.
    return benchmarkTemplates.get(template?.toLowerCase()) ?? template
  }

  get monthlyCapMicros(): number | undefined {
    // Micros go before dollars, but only above zero: 0 micros and 12.5 dollars give 12,500,000.
    const given = this.#number('monthly_cap_usd_micros', 'monthlyCapUsdMicros') ?? 0
    if (given > 0) return Math.round(given)
    const dollars = this.#number('monthly_cap_usd', 'monthlyCapUsd', 'usd', 'capUsd') ?? 0
    return dollars > 0 ? Math.round(dollars * microsOfDollar) : undefined
  }

  get reserveFloorMicros(): number | undefined {
    // Only undefined counts as unset, so a floor of 0 isn't dropped as a cap of 0 is.
    const floor = this.#number('reserve_floor_usd_micros', 'reserveFloorUsdMicros')
    return floor === undefined ? undefined : Math.round(floor)
  }

  get timeoutMs(): number | undefined {
    const limit = this.#number('timeout_ms', 'timeoutMs')
    return limit === undefined ? undefined : Math.trunc(limit)
  }

  get autoResume(): boolean | undefined {
    // With `||`, a false in the first spelling would be passed over for the second.
    return booleanOf(this.#given.auto_resume) ?? booleanOf(this.#given.autoResume)
  }
}
