/** A piece of what is known of a folder before the first step. */
export interface BriefingChunk {
  readonly kind: 'toolchain' | 'invariant_doc' | 'target_file'
  /** A file's path from the folder, or a name. */
  readonly label: string
  readonly rawText: string
  /** The text holds the whole file. */
  readonly isExact?: boolean
  /** The file that the agent has to read on in if it was shown only its beginning. */
  readonly rulesFile?: string
}

/** How much of a piece the model gets to read, from nothing on. */
export const chunkFidelities = ['omit', 'one_line', 'excerpt', 'full'] as const
export type ChunkFidelity = (typeof chunkFidelities)[number]

export type JudgeChunk = (chunk: BriefingChunk, prompt: string) => ChunkFidelity

export const longestFullText = 4800
const longestExcerpt = { lines: 18, chars: 1200 }
const longestLine = 180
const shortOutline = 40
const shortFile = 2400

/** Files come whole while they are short, and the folder's rules always. */
export const defaultStepZeroFidelity: JudgeChunk = ({ kind, rawText }) => {
  if (!rawText.trim()) return 'omit'
  if (kind === 'target_file') return rawText.length <= shortFile ? 'full' : 'excerpt'
  return kind === 'invariant_doc' ? 'full' : 'one_line'
}

/** Only the folder's rules and files that the prompt names come whole. */
export const deterministicStepZeroScorer: JudgeChunk = ({ isExact, kind, label, rawText }, prompt) => {
  if (!rawText.trim()) return 'omit'
  if (kind !== 'target_file') return kind === 'invariant_doc' ? 'full' : 'one_line'
  const said = prompt.toLowerCase()
  const file = label.toLowerCase()
  const isNamed = said.includes(file) || said.includes(file.slice(file.lastIndexOf('/') + 1))
  if (isNamed && isExact) return 'full'
  return isNamed && rawText.split('\n').length > shortOutline ? 'excerpt' : 'one_line'
}

export function renderChunk({ rawText, rulesFile }: BriefingChunk, fidelity: ChunkFidelity): string {
  const shown = renderText(rawText, fidelity)
  if (!rulesFile || !shown || shown.length >= rawText.trim().length) return shown
  return `This is the beginning of ${rulesFile}. Read the rest before you change anything.\n${shown}`
}

function renderText(text: string, fidelity: ChunkFidelity): string {
  if (fidelity === 'omit') return ''
  if (fidelity === 'full') return text.slice(0, longestFullText)
  const lines = text.trim().split(/\r?\n/)
  if (fidelity === 'one_line') return lines[0]!.slice(0, longestLine)
  return lines.slice(0, longestExcerpt.lines).join('\n').slice(0, longestExcerpt.chars)
}
