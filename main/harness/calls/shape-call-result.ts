import type { EngineToolResult } from '#platform/engine/index.ts'
import { numberOf } from '#shared/json/fields.ts'
import { isInside, realPathOf } from '../../exec/workspace/paths.ts'
import { pathArgument } from '../core/tool-calls.ts'
import { appendToolResultText, markToolResultTruncated, type SpillBudget } from '../core/tool-results.ts'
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
  { input, tool }: EndedCall,
  result: EngineToolResult,
): Promise<EngineToolResult> {
  const { contextTokens, facts, harness, providerID, sessionId } = scene
  const isLocal = providerID === localProvider
  if (tool === 'read') {
    // The tool itself gives no more than a part of a file. Small models need still less at once.
    if (!isLocal) return markToolResultTruncated(result, result.metadata?.truncated === true)
    const budget = toolOutputSpillBudgetFor(providerID, contextTokens)
    const offset = Math.max(1, Math.floor(numberOf(input.offset) ?? 1))
    const next = offset + Math.max(40, Math.floor(budget.targetLines * 0.4))
    const named = JSON.stringify(pathArgument(input) || '<file>')
    const note = `[Quorlix Read Window: Call read({ path: ${named}, offset: ${next}, limit: 120 }) for next lines.]`
    const targetChars = Math.max(400, budget.targetChars - note.length - 128)
    const shaped = await shapeToolResult(harness, result, { ...budget, targetChars })
    return shaped.content === result.content ? shaped : appendToolResultText(shaped, note)
  }
  const { diskToolSpill } = harness.cfg
  const isBatch = !isLocal && batchTools.includes(tool)
  const budget = isBatch ? batchBudget : toolOutputSpillBudgetFor(providerID, contextTokens, diskToolSpill)
  return shapeToolResult(harness, result, budget, diskToolSpill && !facts.isSealed ? { sessionId, tool } : undefined)
}

/** Whether a call looks into old conversations, which may lie on disk sealed. */
export async function looksIntoTranscripts(scene: CallScene, { input, tool }: EndedCall): Promise<boolean> {
  if (tool === 'search_conversations') return true
  const named = tool === 'read' || tool === 'grep' ? pathArgument(input) : ''
  const files = [scene.harness.folders.projectsRoot, placeOf(scene, named)]
  const [root = '', file = ''] = named ? await Promise.all(files.map(realPathOf)) : []
  return named !== '' && isInside(root, file)
}
