import type { ModelMessage, ModelPart } from '#platform/engine/index.ts'
import { extractExactIdentifiers } from '../compaction/exact-identifiers.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { extractToolResultText, messageLength } from '../core/messages.ts'
import { estimateTokensFromChars } from '../core/tokens.ts'
import { localProvider } from '../prompt/model-label.ts'

export interface MaskingOptions {
  readonly providerID: string
  readonly contextTokens: number
  /** What voiding the provider's cache costs, in percent. From 100 on there is none to lose. */
  readonly cacheCPct: number
  /** Of the system text and the tools. */
  readonly extraPromptChars: number
  /** Masks nothing new. */
  readonly onlyReapplyExisting?: boolean
  /** Bytes of a message; as they are by default. */
  readonly sizeOf?: (message: ModelMessage) => number
}

/** Shorter results aren't worth a stub. */
const shortestMasked = 512
const stubBegin = '[Observation masked:'
/** Results of calls for which the model looks up how things went. */
const anchorLimits = { maxChars: 320, maxCount: 12 }

/**
 * Puts a line in the place of old results, when that saves more than it costs: whatever changes in the middle of a prompt
 * has to be read anew from there on. What was masked once comes back masked in every request. Changes the list in place
 * and gives how many results are newly masked.
 */
export function maskOldObservations(
  messages: ModelMessage[],
  state: Pick<HarnessSessionState, 'contextTurnCount' | 'lastObsMaskTurn' | 'maskedCallStubs'>,
  options: MaskingOptions,
): number {
  const stubs = state.maskedCallStubs
  applyStubs(messages, stubs)
  const { sizeOf = messageLength } = options
  const limits = limitsFor(options)
  const tools = messages.flatMap(({ role }, index) => (role === 'tool' ? [index] : []))
  const old = tools.slice(0, -limits.keptMessages)
  if (options.onlyReapplyExisting || old.length === 0) return 0
  const turnsSince = state.contextTurnCount - state.lastObsMaskTurn
  const sizes = messages.map(sizeOf)
  const total = sum(sizes) + options.extraPromptChars
  if (!limits.isTime(turnsSince, estimateTokensFromChars(total), tools.length)) return 0

  const found = old.flatMap((index) => candidatesOf(messages[index]!, stubs).map((one) => ({ ...one, index })))
  const [first] = found
  const masked = sum(found.map(({ text }) => Buffer.byteLength(text)))
  if (!first || masked < limits.leastChars) return 0
  const suffix = sum(sizes.slice(first.index))
  // Stubs take long to write, so they come only where they could be worth it.
  if (!limits.isWorthIt({ masked, saved: masked, suffix })) return 0
  const written = found.map((one) => ({ id: one.id, stub: stubOf(one) }))
  const saved = masked - sum(written.map(({ stub }) => Buffer.byteLength(stub)))
  if (!limits.isWorthIt({ masked, saved, suffix })) return 0

  if (!limits.isFree) state.lastObsMaskTurn = state.contextTurnCount
  for (const { id, stub } of written) stubs.set(id, stub)
  applyStubs(messages, stubs)
  return written.length
}

interface Saving {
  readonly masked: number
  readonly saved: number
  /** Everything from the first masked message on. */
  readonly suffix: number
}

interface MaskingLimits {
  readonly keptMessages: number
  readonly leastChars: number
  /** Nothing is remembered of a prompt that could be lost. */
  readonly isFree: boolean
  readonly isTime: (turnsSince: number, promptTokens: number, toolMessages: number) => boolean
  readonly isWorthIt: (saving: Saving) => boolean
}

function limitsFor({ cacheCPct, contextTokens: window, providerID }: MaskingOptions): MaskingLimits {
  if (providerID === localProvider) {
    return {
      keptMessages: 6,
      leastChars: window <= 0 || window >= 32_768 ? 24_000 : window >= 16_384 ? 12_000 : 6000,
      isFree: false,
      isTime: (turns, tokens) => window > 0 && turns >= 10 && tokens > Math.floor(window * 0.8),
      isWorthIt: ({ saved, suffix }) => saved > 0 && saved >= suffix / 4,
    }
  }
  if (cacheCPct >= 100) {
    return { keptMessages: 2, leastChars: 4096, isFree: true, isTime: () => true, isWorthIt: () => true }
  }
  const percent = cacheCPct < 0 ? 10 : cacheCPct
  const requestsToCome = 6
  return {
    keptMessages: 6,
    leastChars: 12_288,
    isFree: false,
    isTime: (turns, tokens, count) =>
      window > 0 && count >= 8 && turns >= 6 && tokens >= Math.min(200_000, Math.floor(window * 0.65)),
    isWorthIt: ({ masked, suffix }) =>
      requestsToCome * percent * masked > (100 - percent) * Math.max(0, suffix - masked),
  }
}

interface Candidate {
  readonly id: string
  readonly tool: string
  readonly text: string
  readonly isError: boolean
}

function candidatesOf(message: ModelMessage, stubs: ReadonlyMap<string, string>): readonly Candidate[] {
  return partsOf(message).flatMap((part) => {
    if (part.type !== 'tool-result' || stubs.has(part.id)) return []
    const { text, isError } = extractToolResultText(part.result)
    if (text.length <= shortestMasked || text.startsWith(stubBegin)) return []
    return [{ id: part.id, tool: part.name || 'tool', text, isError }]
  })
}

function stubOf({ isError, text, tool }: Candidate): string {
  const anchors = extractExactIdentifiers(text, anchorLimits).join(', ')
  const about = `${tool}${isError ? ',err' : ''}, ${Buffer.byteLength(text)} bytes omitted`
  return `${stubBegin} ${about}${anchors && ` | anchors: ${anchors}`}; re-run tool if full output needed]`
}

function applyStubs(messages: ModelMessage[], stubs: ReadonlyMap<string, string>): void {
  for (const [index, message] of messages.entries()) {
    if (message.role !== 'tool') continue
    if (!message.content.some((part) => part.type === 'tool-result' && stubs.has(part.id))) continue
    const content = message.content.map((part): ModelPart => {
      const stub = part.type === 'tool-result' ? stubs.get(part.id) : undefined
      return part.type === 'tool-result' && stub ? { ...part, result: { type: 'text', value: stub } } : part
    })
    messages[index] = { ...message, content }
  }
}

const partsOf = ({ content }: ModelMessage): readonly ModelPart[] => (typeof content === 'string' ? [] : content)
const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)
