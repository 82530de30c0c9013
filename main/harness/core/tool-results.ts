import { readFile, stat } from 'node:fs/promises'
import type { EngineToolResult } from '#platform/engine/index.ts'
import { listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'

/** What fits into a prompt, and what a longer text is cut to. */
export interface SpillBudget {
  readonly thresholdChars: number
  readonly thresholdLines: number
  readonly targetChars: number
  readonly targetLines: number
}

/** Below a result stands what the agent should know. In bytes. */
export const roomForNotes = 1500

/** Where the whole of a shortened text lies, and how long it is. */
export interface SpillFacts {
  readonly spilledPath?: string
  readonly originalBytes?: number
  readonly originalLines?: number
}

/** A longer file stays where it is: nobody reads it as one text. */
const longestOutput = 64 * 1024 * 1024
/** Stands for what can't be written as JSON. */
const unknownLength = 128

/** What the model reads of a result. */
export function toolResultText({ content, output }: Partial<EngineToolResult>): string {
  if (typeof content === 'string') return content
  const texts = (content ?? []).flatMap((part) => (part.type === 'text' ? [part.text] : []))
  if (texts.length > 0) return texts.join('\n')
  return output === undefined || typeof output === 'string' ? (output ?? '') : (jsonOf(output) ?? String(output))
}

/** Puts a note below what a tool said. A blank one changes nothing. */
export function appendToolResultText(result: EngineToolResult, note: string): EngineToolResult {
  if (!note.trim()) return result
  const { content, output } = result
  if (typeof content === 'string') return { ...result, content: `${content}\n${note}` }
  if (content?.length > 0) return { ...result, content: [...content, { type: 'text', text: `\n${note}` }] }
  if (typeof output === 'string') return { ...result, output: `${output}\n${note}` }
  return { ...result, content: [{ type: 'text', text: note }] }
}

/** In the metadata of a call: what stands below its text for the model alone. */
const notesField = 'notesForModel'

/** To be put below what a call said, with the metadata by which `textForPeople` leaves it out again. */
export const notesMetadata = (notes: string, metadata: Metadata = {}): Metadata => ({
  ...metadata,
  [notesField]: notes,
})

/** What a call said, without notes for the model. */
export function textForPeople(text: string, metadata: Metadata): string {
  const notes = metadata[notesField]
  if (typeof notes !== 'string' || !notes || !text.endsWith(notes)) return text
  return text.slice(0, -notes.length).replace(/\n{1,2}$/, '')
}

/** In the metadata of a call: from where it has let in text from outside. */
const taintField = 'taintSources'

export const taintMetadata = (sources: readonly string[]): Metadata => ({ [taintField]: sources })

export const taintSourcesIn = (metadata: Metadata = {}): readonly string[] => listOf(metadata[taintField], textOf)

type Metadata = Readonly<Record<string, unknown>>

export function markToolResultTruncated(
  result: EngineToolResult,
  truncated: boolean,
  { spilledPath, originalBytes, originalLines }: SpillFacts = {},
): EngineToolResult {
  const facts = {
    ...(spilledPath !== undefined && { spilledPath }),
    ...(originalBytes !== undefined && { originalBytes }),
    ...(originalLines !== undefined && { originalLines }),
  }
  return { ...result, metadata: { ...result.metadata, truncated, ...facts } }
}

/** Characters and bytes have one limit: other scripts than Latin take more tokens for each character. */
export function exceedsSpillThreshold(
  text: string,
  { thresholdChars, thresholdLines }: Pick<SpillBudget, 'thresholdChars' | 'thresholdLines'>,
): boolean {
  return text.length > thresholdChars || Buffer.byteLength(text) > thresholdChars || countLines(text) > thresholdLines
}

/** A line feed at the end of a text begins no line. */
export const countLines = (text: string): number => countLineFeeds(text) + (!text || text.endsWith('\n') ? 0 : 1)

export function countLineFeeds(text: string): number {
  let count = 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++
  return count
}

/** The whole output of a call whose result names a file with it. */
export async function readToolOutputFile({ output, metadata }: EngineToolResult): Promise<string | undefined> {
  const places = [recordOf(output), metadata].flatMap((record) => [record?.outputPath, record?.file])
  const file = places.map(trimmedTextOf).find(Boolean)
  if (!file) return
  try {
    const { size, isFile } = await stat(file).then((stats) => ({ size: stats.size, isFile: stats.isFile() }))
    return isFile && size > 0 && size <= longestOutput ? await readFile(file, 'utf8') : undefined
  } catch {
    return // gone meanwhile
  }
}

/** How many bytes a value takes in a request. */
export function jsonLength(value: unknown, replace?: (name: string, value: unknown) => unknown): number {
  const json = jsonOf(value, replace)
  return json === undefined ? unknownLength : Buffer.byteLength(json)
}

function jsonOf(value: unknown, replace?: (name: string, value: unknown) => unknown): string | undefined {
  try {
    return JSON.stringify(value, replace)
  } catch {
    return // refers to itself, or holds a BigInt
  }
}
