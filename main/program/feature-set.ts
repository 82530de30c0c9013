import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import type { EnginePlugin } from '#platform/engine/index.ts'
import type { MenuItem } from '#platform/shell/types.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { PluginHost } from '../engine/options.ts'
import type { Feature } from '../host/feature.ts'
import type { Invokes } from '../host/ipc/invoke-family.ts'

export type ProgramFeature = Feature<PluginHost>

/** What features hear of, each with what it is told. */
type Listener = 'onEngineEvent' | 'onPrefsChange' | 'onTelemetry' | 'onStreamProgress' | 'onInferenceRoute' | 'onFocus'

const longestGoodbyeMs = 5000

/** All features together, as the rest of the program asks them. One that fails doesn't keep the others from anything. */
export class FeatureSet {
  readonly #features: readonly ProgramFeature[]
  #isClosing = false
  #lastTurn = Promise.resolve()
  readonly invokes: Invokes
  readonly commands: NonNullable<ProgramFeature['commands']>

  constructor(features: readonly ProgramFeature[]) {
    this.#features = features
    this.invokes = joined(
      'call',
      features.map(({ invokes }) => invokes),
    )
    this.commands = joined(
      'command',
      features.map(({ commands }) => commands),
    )
  }

  /** In the order of the list, none waiting for another. */
  async plugins(host: PluginHost): Promise<readonly EnginePlugin[]> {
    const able = this.#features.filter(({ plugins }) => plugins)
    const brought = await Promise.all(able.map((feature) => this.#ownTurn().then(() => feature.plugins?.(host))))
    return brought.flatMap((plugins) => plugins ?? [])
  }

  menu(place: 'file' | 'view'): readonly MenuItem[] {
    return this.#features.flatMap(({ menu }) => menu?.[place] ?? [])
  }

  tell<Name extends Listener>(name: Name, ...news: Parameters<NonNullable<ProgramFeature[Name]>>): void {
    for (const feature of this.#features) {
      try {
        const listener = feature[name] as ((...news: unknown[]) => void) | undefined
        listener?.apply(feature, news)
      } catch (error) {
        report(name)(error)
      }
    }
  }

  isBusy(): boolean {
    return this.#features.some((feature) => feature.isBusy?.())
  }

  /** A share that can't be read is missing; the others still count. */
  async gather(what: 'state' | 'diagnostics'): Promise<object> {
    const shares: Promise<unknown>[] = []
    for (const feature of this.#features.filter((feature) => feature[what])) {
      shares.push(Promise.try(() => feature[what]?.()).catch(report(what)))
      await nextTurn()
    }
    return Object.assign({}, ...(await Promise.all(shares)))
  }

  async start(): Promise<void> {
    for (const feature of this.#features.filter(({ start }) => start)) {
      await this.#ownTurn()
      if (this.#isClosing) return
      Promise.try(() => feature.start?.()).catch(report('start'))
    }
  }

  /** Features and their plugins begin at the same moment. The windows have their first questions then, which come between. */
  #ownTurn(): Promise<void> {
    this.#lastTurn = this.#lastTurn.then(() => nextTurn())
    return this.#lastTurn
  }

  /** The last one first, one after the other: an earlier one may be needed until then. */
  async close(): Promise<void> {
    this.#isClosing = true
    for (const feature of this.#features.toReversed()) {
      if (!feature.close) continue
      const closed = Promise.try(() => feature.close?.()).then(() => true)
      const inTime = await Promise.race([closed, wait(longestGoodbyeMs, false, { ref: false })]).catch(report('close'))
      if (inTime === false) report('close')(new Error('Something did not stop in time.'))
    }
  }
}

/** Two that answer to one name would each think that they are asked. */
function joined<Value>(
  kind: string,
  tables: readonly (Readonly<Record<string, Value>> | undefined)[],
): Readonly<Record<string, Value>> {
  const all: Record<string, Value> = Object.create(null)
  for (const [name, value] of tables.flatMap((table) => Object.entries(table ?? {}))) {
    if (name in all) throw new Error(`Two features answer the ${kind} ${name}.`)
    all[name] = value
  }
  return all
}

const report = (context: string) => (error: unknown) => logNonFatalError('desktop/features', error, context)
