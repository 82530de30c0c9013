import { stat } from 'node:fs/promises'
import type { EngineToolResult } from '#platform/engine/index.ts'
import { recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { runInThread } from '../../base/thread.ts'
import type { HarnessPluginContext } from '../context.ts'
import { exceedsSpillThreshold, markToolResultTruncated, type SpillBudget } from '../core/tool-results.ts'
import { makeRoomForSpill, nextSpillFile, spillQuota } from './spill-files.ts'
import { type LongOutput, type ShapedOutput, shapeToolOutputText } from './store-output.ts'

const inThread = runInThread<typeof import('./store-output.ts')>(new URL('./store-output.ts', import.meta.url))

/** In bytes. To work on more than this would hold up every window. */
const mostAtOnce = 1024 * 1024

/**
 * Cuts the texts of a result that are too long for the model to their two ends. The whole is kept in a file of the session,
 * if there is a place for it.
 */
export async function shapeToolResult(
  harness: HarnessPluginContext,
  result: EngineToolResult,
  budget: SpillBudget,
  place?: { readonly sessionId: string; readonly tool: string },
): Promise<EngineToolResult> {
  const parts = typeof result.content === 'string' ? [{ type: 'text' as const, text: result.content }] : result.content
  const isLong = parts.map((part) => part.type === 'text' && exceedsSpillThreshold(part.text, budget))
  const first = isLong.indexOf(true)
  if (first < 0) return markToolResultTruncated(result, result.metadata?.truncated === true)

  const file = [recordOf(result.output), result.metadata]
    .flatMap((record) => [record?.outputPath, record?.file])
    .map(trimmedTextOf)
    .find(Boolean)
  let facts: ShapedOutput | undefined
  const shaped = []
  for (const [index, part] of parts.entries()) {
    if (part.type !== 'text' || !isLong[index]) {
      shaped.push(part)
      continue
    }
    const output = await shape(harness, { text: part.text, file: index === first ? file : undefined, budget }, place)
    facts ??= output
    shaped.push({ ...part, text: output.text })
  }
  const content = typeof result.content === 'string' ? (facts?.text ?? '') : shaped
  return markToolResultTruncated({ ...result, content }, true, facts)
}

async function shape(
  { diag, folders, options }: HarnessPluginContext,
  output: LongOutput,
  place?: { readonly sessionId: string; readonly tool: string },
): Promise<ShapedOutput> {
  const size = Math.max(Buffer.byteLength(output.text), output.file ? await sizeOf(output.file) : 0)
  const maxBytes = spillQuota(options.toolOutputQuotaBytes)
  // Without a place for the whole the ends have to do.
  const file =
    place && (await nextSpillFile(folders.ofSession(place.sessionId).toolOutputs, place.tool).catch(() => undefined))
  if (file) await makeRoomForSpill(folders, Math.min(size, maxBytes), maxBytes)
  const long: LongOutput = { ...output, ...(file && { spill: { file, maxBytes } }) }
  const shaped = await (size > mostAtOnce ? inThread('shapeToolOutputText', [long]) : shapeToolOutputText(long))
  if (shaped.storedBytes !== undefined) {
    diag.spilledToolOutputs += 1
    diag.spilledToolOutputBytes += shaped.storedBytes
  }
  return shaped
}

const sizeOf = (file: string) =>
  stat(file).then(
    (stats) => stats.size,
    () => 0, // gone meanwhile
  )
