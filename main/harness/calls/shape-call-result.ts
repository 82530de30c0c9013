import { type EngineToolResult, fitText, withoutWayOn } from '#platform/engine/index.ts'
import { numberOf } from '#shared/json/fields.ts'
import { isInside, realPathOf } from '../../exec/workspace/paths.ts'
import { pathArgument } from '../core/tool-calls.ts'
import {
  appendToolResultText,
  markToolResultTruncated,
  roomForNotes,
  type SpillBudget,
  toolResultText,
} from '../core/tool-results.ts'
import { toolOutputSpillBudgetFor } from '../prompt/agent-profile.ts'
import { localProvider } from '../prompt/model-label.ts'
import { shapeToolResult } from '../results/shape-result.ts'
import type { EndedCall } from './call-outcome.ts'
import { type CallScene, placeOf } from './call-scene.ts'

/** They speak for many calls, of which the script should have taken what matters. */
const batchTools = ['execute_batch', 'execute']
const batchBudget: SpillBudget = { thresholdChars: 12_000, thresholdLines: 600, targetChars: 12_000, targetLines: 500 }

/** Cuts a result to what the session's model can bear. The whole goes to a file, unless it is sealed on disk. */
export async function shapeCallResult(
  scene: CallScene,
  event: EndedCall,
  result: EngineToolResult,
): Promise<EngineToolResult> {
  const { contextTokens, facts, harness, providerID, sessionId } = scene
  const { tool } = event
  const isLocal = providerID === localProvider
  if (tool === 'read') return isLocal ? shapeForSmallModel(scene, event, result) : fitRead(scene, result)
  const { diskToolSpill } = harness.cfg
  const isBatch = !isLocal && batchTools.includes(tool)
  const budget = isBatch ? batchBudget : toolOutputSpillBudgetFor(providerID, contextTokens, diskToolSpill)
  return shapeToolResult(harness, result, budget, diskToolSpill && !facts.isSealed ? { sessionId, tool } : undefined)
}

/**
 * The tool itself gives no more than a part of a file. What is still too much for the window the engine would cut later,
 * when nobody notes any more what the model has seen.
 */
function fitRead({ contextTokens }: CallScene, result: EngineToolResult): EngineToolResult {
  const { content, metadata } = result
  const fitted = typeof content === 'string' ? fitText(content, contextTokens - roomForNotes) : content
  const isCut = fitted !== content || metadata?.truncated === true
  return markToolResultTruncated({ ...result, content: fitted }, isCut)
}

/** Small models need still less at once. */
async function shapeForSmallModel(
  { contextTokens, harness, providerID }: CallScene,
  { input }: EndedCall,
  result: EngineToolResult,
): Promise<EngineToolResult> {
  const noteAt = (offset: number) => {
    const named = JSON.stringify(pathArgument(input) || '<file>')
    return `[Quorlix Read Window: Call read({ path: ${named}, offset: ${offset}, limit: 120 }) for next lines.]`
  }
  const budget = toolOutputSpillBudgetFor(providerID, contextTokens)
  const offset = Math.max(1, Math.floor(numberOf(input.offset) ?? 1))
  const targetChars = Math.max(400, budget.targetChars - noteAt(offset).length - 128)
  const shaped = await shapeToolResult(harness, result, { ...budget, targetChars })
  if (shaped.content === result.content) return shaped
  const next = firstMissingLine(toolResultText(result), toolResultText(shaped), offset)
  const content = typeof shaped.content === 'string' ? withoutWayOn(shaped.content) : shaped.content
  // A line that is too long by itself would come again for ever.
  return appendToolResultText({ ...shaped, content }, noteAt(Math.max(next, offset + 1)))
}

/** The number of the first line that a cut result lacks, or has only in part. `first` is that of the whole result. */
function firstMissingLine(whole: string, cut: string, first: number): number {
  const left = cut.split('\n')
  const lines = whole.split('\n')
  const index = lines.findIndex((line, at) => line !== left[at])
  // The entries of a folder have no numbers.
  const [, number = first + index] = /^ *(\d+)(?:\| |\t)/.exec(lines[index] ?? '') ?? []
  return Number(number)
}

/** Whether a call looks into old conversations, which may lie on disk sealed. */
export async function looksIntoTranscripts(scene: CallScene, { input, tool }: EndedCall): Promise<boolean> {
  if (tool === 'search_conversations') return true
  const named = tool === 'read' || tool === 'grep' ? pathArgument(input) : ''
  const files = [scene.harness.folders.projectsRoot, placeOf(scene, named)]
  const [root = '', file = ''] = named ? await Promise.all(files.map(realPathOf)) : []
  return named !== '' && isInside(root, file)
}
