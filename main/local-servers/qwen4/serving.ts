import path from 'node:path'
import type { DesktopLogger } from '../../base/logger.ts'
import type { GgufInspection } from '../../models/gguf/inspection.ts'
import { isFilledFile } from '../filled-file.ts'
import type { ActiveAdapter } from './adapters.ts'
import type { InstalledQwen4 } from './paths.ts'

/** What one start of the server is to serve. */
export interface Qwen4Serving {
  readonly modelPath: string
  readonly contextTokens: number
  readonly mtpEnabled: boolean
  /** Null also when the model drafts tokens by itself. */
  readonly mtpPath: string | null
  /** Tokens are drafted, one way or the other. */
  readonly drafts: boolean
  readonly mmprojPath: string | null
  readonly chatTemplateFile: string | null
  readonly adapter: ActiveAdapter | null
}

/** What the settings ask for. */
export interface Qwen4Choices {
  readonly contextTokens: number
  readonly mtpEnabled: boolean
  readonly visionEnabled: boolean
  readonly chatTemplateFile: string | null | undefined
  readonly adapter: ActiveAdapter | null
  /** What the model's file says of itself, if it can be read. */
  readonly model: GgufInspection | null
  /** The server has refused the drafter, because the model has one of its own. */
  readonly modelDrafts?: boolean
}

/** A file that was chosen and isn't there any more must not keep the server from starting. */
export function planServing(
  { modelPath, mtpPath, mmprojPath }: InstalledQwen4,
  choices: Qwen4Choices,
  logger: Pick<DesktopLogger, 'info' | 'warn'>,
): Qwen4Serving {
  const { contextTokens, mtpEnabled, visionEnabled } = choices
  const existing = (what: string, file: string | null | undefined) => {
    const chosen = file?.trim()
    if (!chosen || isFilledFile(chosen)) return chosen || null
    logger.warn('quorlix', `Skipping missing Qwen4 ${what} file: ${chosen}`)
    return null
  }

  const drafter = mtpEnabled ? mtpPath : null
  const modelDrafts = drafter !== null && (choices.modelDrafts || (choices.model?.nLayerNextn ?? 0) > 0)
  if (drafter && modelDrafts) {
    const [model, companion] = [modelPath, drafter].map((file) => path.basename(file))
    logger.info('quorlix', `${model} already embeds a NextN MTP block; skipping companion ${companion}`)
  }
  return {
    modelPath,
    contextTokens,
    mtpEnabled,
    mtpPath: modelDrafts ? null : drafter,
    drafts: drafter !== null,
    mmprojPath: visionEnabled ? mmprojPath : null,
    chatTemplateFile: existing('chat template override', choices.chatTemplateFile),
    adapter: existing('LoRA adapter', choices.adapter?.path) ? choices.adapter : null,
  }
}
