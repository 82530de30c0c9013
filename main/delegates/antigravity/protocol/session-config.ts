import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { type Effort, efforts, type ParsedAcpConfig, type ParsedAcpModel } from '../runner-events.ts'

interface Choice {
  readonly value: string
  readonly label: string
  readonly description?: string
  /** What the agent says of it beyond the protocol. */
  readonly extras: JsonRecord
}

/** Reads what can be set in a session: which models there are, how long they may think, and what the agent may do. */
export function parseAcpConfigOptions(options: unknown, modeState?: unknown): ParsedAcpConfig {
  const models: Choice[] = []
  const supportedEfforts = new Set<Effort>()
  const modes = new Set<string>()
  let currentModel: string | undefined
  let currentEffort: Effort | undefined
  let currentMode: string | undefined
  for (const option of listOf(options, recordOf)) {
    const id = trimmedTextOf(option.id ?? option.configId)
    const category = trimmedTextOf(option.category)
    const is = (...words: string[]) => words.some((word) => word === id || word === category)
    const current = trimmedTextOf(option.currentValue)
    const choices = flatten(option.options)
    if (is('model')) {
      currentModel = normalizeAcpModelId(current) ?? currentModel
      models.push(...choices.filter(({ value }) => normalizeAcpModelId(value)))
    } else if (is('thought_level', 'reasoning_effort')) {
      currentEffort = effortOf(current) ?? currentEffort
      for (const { value } of choices) addTo(supportedEfforts, effortOf(value))
    } else if (is('mode')) {
      currentMode = current ?? currentMode
      for (const { value } of choices) modes.add(value)
    }
  }
  const state = recordOf(modeState)
  for (const mode of listOf(state?.availableModes, recordOf)) addTo(modes, trimmedTextOf(mode.id ?? mode.modeId))
  const shared = { supportedEfforts: [...supportedEfforts], currentEffort }
  return {
    models: models.map((model) => readModel(model, shared)),
    currentModel,
    ...shared,
    modes: [...modes],
    currentMode: trimmedTextOf(state?.currentModeId) ?? currentMode,
  }
}

/** The modes as they were told at first: later an agent tells only its other settings. */
export const modeState = (config: ParsedAcpConfig | undefined) =>
  config && { currentModeId: config.currentMode, availableModes: config.modes.map((id) => ({ id })) }

/** "default" leaves the choice to the agent. */
export function normalizeAcpModelId(value: unknown): string | undefined {
  const id = trimmedTextOf(value)
  return id?.toLowerCase() === 'default' ? undefined : id
}

/** The effort that was asked for, or else the next lower one that the model knows. */
export function pickSupportedEffort(asked: string, supported: readonly Effort[]): Effort | undefined {
  const effort = effortOf(asked)
  if (!effort) return undefined
  const lower = efforts.slice(0, efforts.indexOf(effort) + 1).toReversed()
  return lower.find((each) => supported.includes(each)) ?? supported[0]
}

/** The agent's own word for a mode that other agents call differently. */
export function normalizeExecutionMode(mode: string): 'default' | 'accept-edits' | 'plan' | 'auto' {
  return executionModes[mode] ?? 'default'
}

const executionModes: Readonly<Record<string, 'accept-edits' | 'plan' | 'auto'>> = {
  acceptEdits: 'accept-edits',
  'auto-accept-edits': 'accept-edits',
  'accept-edits': 'accept-edits',
  plan: 'plan',
  auto: 'auto',
  bypass: 'auto',
}

/** This one chooses models by itself, and so has no efforts of its own. */
export const isOrchestrator = ({ id, label }: Pick<ParsedAcpModel, 'id' | 'label'>) =>
  /\borchestrator\b/i.test(`${id} ${label}`)

function readModel(
  { description, extras, label, value: id }: Choice,
  shared: Pick<ParsedAcpConfig, 'supportedEfforts' | 'currentEffort'>,
): ParsedAcpModel {
  const hints = recordOf(extras.antigravity) ?? extras
  const told = [hints.supportedThoughtLevels, hints.thoughtLevels].find(Array.isArray)
  const others = isOrchestrator({ id, label }) ? [] : shared.supportedEfforts
  const supportedEfforts = told ? listOf(told, effortOf) : others
  const current = supportedEfforts.find((effort) => effort === shared.currentEffort)
  const defaultEffort = effortOf(hints.defaultThoughtLevel) ?? current
  return { id, label, ...(description && { description }), supportedEfforts, ...(defaultEffort && { defaultEffort }) }
}

/** Groups are only a matter of looks. */
const flatten = (options: unknown): Choice[] =>
  listOf(options, recordOf).flatMap((choice) => {
    if (Array.isArray(choice.options)) return flatten(choice.options)
    const value = trimmedTextOf(choice.value ?? choice.id)
    if (!value) return []
    const label = trimmedTextOf(choice.name ?? choice.label) ?? value
    return { value, label, description: trimmedTextOf(choice.description), extras: recordOf(choice._meta) ?? {} }
  })

function effortOf(value: unknown): Effort | undefined {
  const word = textOf(value)?.trim().toLowerCase()
  return efforts.find((effort) => effort === word)
}

function addTo<Item>(set: Set<Item>, item: Item | undefined): void {
  if (item !== undefined) set.add(item)
}
