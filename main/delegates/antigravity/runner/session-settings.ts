import type { AcpClient } from '../../../acp/client.ts'
import {
  isOrchestrator,
  modeState,
  normalizeAcpModelId,
  normalizeExecutionMode,
  parseAcpConfigOptions,
  pickSupportedEffort,
} from '../protocol/session-config.ts'
import type { Effort, ParsedAcpConfig } from '../runner-events.ts'

const freshMs = 60_000

/** What was last learned of each model. Agents tell the efforts only of the model that is chosen. */
export class AntigravityConfigOptionsCache {
  readonly #known = new Map<string, { readonly config: ParsedAcpConfig; readonly at: number }>()

  get(model: string): ParsedAcpConfig | undefined {
    const known = this.#known.get(model)
    return known && Date.now() - known.at <= freshMs ? known.config : undefined
  }

  /** Gives what it's given. */
  remember(config: ParsedAcpConfig): ParsedAcpConfig {
    if (config.currentModel) this.#known.set(config.currentModel, { config, at: Date.now() })
    return config
  }
}

export interface SessionWishes {
  readonly model?: string
  readonly effort?: string
  readonly executionMode?: string
}

/** Chooses a model, its effort and a mode in an open session, as far as they aren't chosen yet. */
export async function applyWishes(
  client: AcpClient,
  sessionId: string,
  config: ParsedAcpConfig,
  configs: AntigravityConfigOptionsCache,
  wishes: SessionWishes,
): Promise<ParsedAcpConfig> {
  const set = async (id: string, value: string, before: ParsedAcpConfig) => {
    const options = await client.setConfigOption(sessionId, id, value)
    return Array.isArray(options) && options.length > 0 ? parseAcpConfigOptions(options, modeState(before)) : undefined
  }
  let now = config
  const model = normalizeAcpModelId(wishes.model)
  if (model && model !== now.currentModel) {
    now = configs.remember((await set('model', model, now)) ?? configs.get(model) ?? { ...now, currentModel: model })
  }
  const chosen = now.models.find(({ id }) => id === now.currentModel)
  const effort = pickSupportedEffort(wishes.effort ?? '', (chosen ?? now).supportedEfforts)
  if (effort && effort !== now.currentEffort) {
    now = (await set('thought_level', effort, now)) ?? { ...now, currentEffort: effort }
  }
  const mode = wishes.executionMode && normalizeExecutionMode(wishes.executionMode)
  if (!mode || mode === now.currentMode) return now
  // The second generation of the protocol has no modes of their own.
  if (client.agent.generation === 2) await client.setConfigOption(sessionId, 'mode', mode)
  else
    await client
      .ask('session/set_mode', { sessionId, modeId: mode })
      .catch(() => client.setConfigOption(sessionId, 'mode', mode))
  return { ...now, currentMode: mode }
}

/** Learns the efforts of models that tell them only while they are chosen, by choosing each for a moment. */
export async function probeModelEfforts(
  client: AcpClient,
  sessionId: string,
  config: ParsedAcpConfig,
  configs: AntigravityConfigOptionsCache,
): Promise<ParsedAcpConfig> {
  // Without a model of its own the session couldn't be set back.
  if (config.supportedEfforts.length > 0 || !config.currentModel) return config
  const found = new Map<string, readonly Effort[]>()
  let hasChanged = false
  for (const model of config.models) {
    if (model.id === config.currentModel || isOrchestrator(model)) continue
    const known = configs.get(model.id)
    if (known) {
      found.set(model.id, known.supportedEfforts)
      continue
    }
    hasChanged = true
    const options = await client.setConfigOption(sessionId, 'model', model.id).catch(() => undefined)
    if (!options) continue
    found.set(model.id, configs.remember(parseAcpConfigOptions(options, modeState(config))).supportedEfforts)
  }
  if (hasChanged) await client.setConfigOption(sessionId, 'model', config.currentModel).catch(() => {})
  if (found.size === 0) return config
  const models = config.models.map((model) => ({
    ...model,
    supportedEfforts: found.get(model.id) ?? model.supportedEfforts,
  }))
  return { ...config, models, supportedEfforts: [...new Set([...found.values()].flat())] }
}
