import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import type { EngineToolResult, ToolContext } from '../contract/plugin.ts'
import type { ResultPart } from '../contract/records.ts'

/** In characters. */
const longestText = 1024 * 1024
const keptAtEachEnd = 32 * 1024

/** Moves a text that is too long for the transcript to a file of the session and leaves only its two ends. */
export const boundResult = Effect.fnUntraced(function* (
  toolOutput: string,
  { id, sessionID }: Pick<ToolContext, 'id' | 'sessionID'>,
  result: EngineToolResult,
) {
  const parts: ResultPart[] =
    typeof result.content === 'string' ? [{ type: 'text', text: result.content }] : result.content
  const text = parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')
  if (text.length <= longestText) return result

  // The id comes from the model's provider, which has no say in where files go.
  const folder = join(toolOutput, sessionID)
  const outputPath = join(folder, `${id.replace(/[^\w.-]/g, '_')}.txt`)
  const saved = yield* Effect.tryPromise(async () => {
    await mkdir(folder, { recursive: true })
    await writeFile(outputPath, text, { mode: 0o600 })
  }).pipe(
    Effect.as(true),
    Effect.catch((error) => Effect.as(Effect.logWarning('A long tool result could not be saved.', error), false)),
  )
  const note = saved ? `full output saved to ${outputPath}` : `${text.length - 2 * keptAtEachEnd} characters left out`
  const ends = `${text.slice(0, keptAtEachEnd)}\n[${note}]\n${text.slice(-keptAtEachEnd)}`
  return {
    ...result,
    // A cut may have gone through the middle of a character.
    content: [{ type: 'text' as const, text: ends.toWellFormed() }, ...parts.filter((part) => part.type === 'file')],
    metadata: { ...result.metadata, truncated: true, ...(saved && { outputPath }) },
  }
})
