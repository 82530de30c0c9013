import { booleanOf, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '../json/fields.ts'
import {
  AGENT_TAVIK_MODEL_OPTION_ID,
  ERGO_LOCAL_MODEL_OPTION_ID,
  ERGO_MODEL_OPTION_ID,
  FIREWORKS_MODEL_OPTION_ID,
  LOCAL_MODEL_OPTION_ID,
  QWEN4_LOCAL_MODEL_OPTION_ID,
  SUBQ_MODEL_OPTION_ID,
} from './model-ids.ts'

/** One model that a person can choose. Limits are tokens. */
export interface ModelPickerEntry {
  id: string
  name: string
  contextLimit?: number
  outputLimit?: number
  /** Runs on this machine. */
  local?: boolean
  /** Can be used now. */
  ready?: boolean
  measuredTokPerSec?: number
  verifiedTools?: boolean
  verifiedVision?: boolean
  bootstrapStatusText?: string
  contentionWarningText?: string
}

/** Reads the list that the host sends. */
export const decodeModelList = (value: unknown): readonly ModelPickerEntry[] =>
  listOf(value, (entry) => {
    const model = recordOf(entry)
    const id = trimmedTextOf(model?.id)
    if (!model || !id) return null
    const { contextLimit, outputLimit, local, ready } = model
    return {
      id,
      name: textOf(model.name) ?? id,
      ...present({ contextLimit: numberOf(contextLimit), outputLimit: numberOf(outputLimit) }),
      ...present({ local: booleanOf(local), ready: booleanOf(ready) }),
    }
  })

const present = <Fields extends object>(fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields

/**
 * The models that are no cloud models: names, and the limits that hold until a server tells its own. Where a model has
 * `outputShare`, its output is at most that part of the context.
 */
export const pickerModels = {
  agentTavik: {
    id: AGENT_TAVIK_MODEL_OPTION_ID,
    name: 'Agent Tavik',
    contextLimit: 262_144,
    outputLimit: 32_768,
    local: true,
  },
  fireworks: {
    id: FIREWORKS_MODEL_OPTION_ID,
    name: 'DeepSeek V4.1 Flash Ultra-fast (Fireworks)',
    contextLimit: 1_048_576,
    outputLimit: 16_000,
    local: false,
  },
  zuzurav: {
    id: LOCAL_MODEL_OPTION_ID,
    name: 'Zuzurav 2 Mini (Local · $0)',
    contextLimit: 32_768,
    outputLimit: 8_192,
    outputShare: 1 / 4,
    local: true,
  },
  qwen4: {
    id: QWEN4_LOCAL_MODEL_OPTION_ID,
    name: 'Qwen4 35B-A3B',
    contextLimit: 262_144,
    outputLimit: 16_384,
    outputShare: 1 / 4,
    local: true,
  },
  ergoLocal: {
    id: ERGO_LOCAL_MODEL_OPTION_ID,
    name: 'Rudi R32 Ivud-U (Local · $0)',
    contextLimit: 32_768,
    outputLimit: 8_192,
    local: true,
  },
  ergo: {
    id: ERGO_MODEL_OPTION_ID,
    name: 'Amazon Zozi 1.1R (Quorlix)',
    contextLimit: 131_072,
    outputLimit: 16_384,
    outputShare: 1 / 2,
    local: false,
  },
  subq: {
    id: SUBQ_MODEL_OPTION_ID,
    name: 'SubQ Savant',
    contextLimit: 4_000_000,
    outputLimit: 128_000,
    local: false,
  },
} as const

type PickerModel = (typeof pickerModels)[keyof typeof pickerModels]

/** The entry of a model with the context size that its server has, or with its usual one. */
export function pickerEntry(model: PickerModel, contextLimit: number = model.contextLimit): ModelPickerEntry {
  const { id, name, local } = model
  const share = 'outputShare' in model ? model.outputShare : 1
  return { id, name, local, contextLimit, outputLimit: Math.min(model.outputLimit, Math.floor(contextLimit * share)) }
}
