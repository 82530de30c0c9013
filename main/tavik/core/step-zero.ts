/*
 * Decides what a model is told about a folder before its first step. The judgment first settles
 * how much memory there is and what the checkpoint folder holds; that determines whether a
 * vocabulary is loaded and whether an endpoint is asked for scores. Both flow into one judge
 * function, which the briefing builder receives and which prefers an endpoint's score to the
 * built-in rules. A failed request only means that the rules decide. Putting the finished text
 * into a message is a separate step, left to the caller.
 */
import { totalmem } from 'node:os'
import type { ModelMessage } from '#platform/engine/index.ts'
import { recordOf } from '#shared/json/fields.ts'
import { messageText } from '../../harness/core/messages.ts'
import { buildStepZeroBriefing, type StepZeroBriefing } from './briefing/build-briefing.ts'
import {
  type ChunkFidelity,
  chunkFidelities,
  deterministicStepZeroScorer,
  type JudgeChunk,
} from './briefing/chunk-fidelity.ts'
import {
  type BrevletCheckpoint,
  brevletCheckpointFolder,
  inspectBrevletCheckpoint,
  loadBrevletCheckpointVocabulary,
  sidecarCoResidencyTier,
} from './sidecars/brevlet.ts'

export interface StepZeroRequest {
  readonly rootCwd: string
  readonly prompt: string
  /** With more to tell, less of it is told. */
  readonly maxBytes?: number
  /** False for a model that can only talk. */
  readonly canEdit?: boolean
  readonly checkpointDir?: string
  /**
   * Takes the place of the measured memory when it is given.
   */
  readonly unifiedOrVramGb?: number
  /** A small model that gives a score to each piece. */
  readonly judgmentEndpointUrl?: string
}

export interface StepZeroJudgment {
  readonly briefing: StepZeroBriefing
  /** Milliseconds, without the briefing itself. */
  readonly scorerElapsedMs: number
  readonly coResidencyAdmitted: boolean
  readonly checkpointAdmitStatus: BrevletCheckpoint['admitStatus']
  /**
   * True only if a vocabulary was loaded and so narrowed the prompt's words.
   */
  readonly usedBrevletCheckpointVocab: boolean
  readonly usedLiveSidecarEndpoint: boolean
}

const gibibyte = 2 ** 30
/**
 * The time limit covers reading the reply too, so a slow endpoint delays the first step by little.
 */
const endpointLimitMs = 45
const longestAskedPrompt = 1000

/** Looks at a folder before the first step, and decides how much of each thing the model needs to read. */
export async function runStepZeroJudgment(request: StepZeroRequest): Promise<StepZeroJudgment> {
  const { canEdit, checkpointDir = brevletCheckpointFolder(), judgmentEndpointUrl, maxBytes, prompt, rootCwd } = request
  const started = performance.now()
  // Measured memory is rounded to whole gibibytes and never falls below 8: 15.6 becomes 16, and 4
  // becomes 8. A value from the request is used as it is.
  const memory = request.unifiedOrVramGb ?? Math.max(8, Math.round(totalmem() / gibibyte))
  const coResidencyAdmitted = sidecarCoResidencyTier(memory).admitBrevlet450mSidecar
  const checkpoint = await inspectBrevletCheckpoint(checkpointDir)
  // Null means that no word of the prompt is filtered out, not that none is left.
  const vocabulary =
    coResidencyAdmitted && checkpoint.hasTokenizerJson ? await loadBrevletCheckpointVocabulary(checkpointDir) : null
  const scores =
    coResidencyAdmitted && checkpoint.admitStatus === 'ok' && judgmentEndpointUrl
      ? await askEndpoint(judgmentEndpointUrl, prompt)
      : undefined
  const judge = judgeBy(wordsOf(prompt, vocabulary), scores)
  // Taken before the briefing is built, to two decimals: 12.3456 becomes 12.35.
  const scorerElapsedMs = Math.round((performance.now() - started) * 100) / 100
  return {
    briefing: await buildStepZeroBriefing(rootCwd, prompt, judge, maxBytes, canEdit),
    scorerElapsedMs,
    coResidencyAdmitted,
    checkpointAdmitStatus: checkpoint.admitStatus,
    usedBrevletCheckpointVocab: vocabulary !== null,
    usedLiveSidecarEndpoint: scores !== undefined,
  }
}

type Scores = ReadonlyMap<string, ChunkFidelity>

/** A file that only gets a line gets more when it speaks of what the prompt does. */
function judgeBy(words: readonly string[], scores: Scores | undefined): JudgeChunk {
  return (chunk, prompt) => {
    // A label that the endpoint did not score falls through to the rules, so a partial reply is
    // enough.
    const score = scores?.get(chunk.label)
    if (score) return score
    const fidelity = deterministicStepZeroScorer(chunk, prompt)
    // Only a target file that the rules cut to one line can be raised; any other verdict stands.
    if (chunk.kind !== 'target_file' || fidelity !== 'one_line') return fidelity
    const text = chunk.rawText.toLowerCase()
    // One shared word could be chance, so two are needed. A word also counts inside a longer one,
    // as `port` does in `import`.
    if (words.filter((word) => text.includes(word)).length < 2) return fidelity
    return chunk.isExact ? 'full' : 'excerpt'
  }
}

/**
 * Takes words of three characters or more: "Fix parse_url in v2" gives `fix` and `parse_url`. A
 * vocabulary drops words it lacks, except those with an underscore, which are likely identifiers.
 */
const wordsOf = (prompt: string, vocabulary: ReadonlySet<string> | null) =>
  (prompt.toLowerCase().match(/[a-z_]\w{2,}/g) ?? []).filter(
    (word) => !vocabulary || vocabulary.has(word) || word.includes('_'),
  )

async function askEndpoint(url: string, prompt: string): Promise<Scores | undefined> {
  try {
    const response = await fetch(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ role: 'step_zero_judgment', prompt: prompt.slice(0, longestAskedPrompt) }),
      signal: AbortSignal.timeout(endpointLimitMs),
    })
    const scores = response.ok ? recordOf(recordOf(await response.json())?.scores) : undefined
    if (!scores) return
    // If no score has a known value, the map is empty but still defined, so the endpoint counts as
    // used while the rules judge everything.
    return new Map(
      Object.entries(scores).flatMap(([label, score]) => {
        // The reply is foreign data: a value that is no known fidelity is dropped here, rather
        // than reaching the briefing.
        const fidelity = chunkFidelities.find((known) => known === score)
        return fidelity ? [[label, fidelity] as const] : []
      }),
    )
  } catch {
    return // the rules decide
  }
}

/** The person's first message with the briefing in front. */
export function injectStepZeroBriefing(message: ModelMessage, briefing: string): ModelMessage {
  const isBriefed = messageText(message).includes('<step_zero_briefing>')
  // The tag shows that a message was briefed before, so a second call with it adds nothing.
  if (!briefing.trim() || message.role !== 'user' || isBriefed) return message
  const { content } = message
  if (typeof content === 'string') return { ...message, content: `${briefing}\n\n${content}` }
  return { ...message, content: [{ type: 'text', text: `${briefing}\n\n` }, ...content] }
}
