/*
 * Packs goal, files, diff and blocker into one tagged text within a token budget. Each part is cut
 * to its own limit first, and the whole is cut only if it is still too long.
 */
import { charactersIn, estimateTokens } from '../../../harness/core/tokens.ts'

export interface StalledWork {
  readonly immutableUserGoal: string
  readonly verifiedMemTraceCitations: readonly { readonly relPath: string; readonly diskHash: string }[]
  readonly gitDiffStat: string
  readonly blockerSummary: string
  readonly maxTokens?: number
}

const tokenLimits = { least: 256, most: 2000 }
const longest = { goal: 1800, diff: 1600, blocker: 1200 }
const mostFiles = 12
const closing = '...</frontier_rescue_brief>'

/** What a larger model needs to know to take over work that has come to a halt. */
export function buildFrontierRescueBrief(work: StalledWork): {
  readonly brief: string
  readonly estimatedTokens: number
} {
  const { least, most } = tokenLimits
  // Reckons four bytes to a token: a maxTokens of 100 is raised to 256 and gives 1024 bytes, and
  // without one it is 8000.
  const mostBytes = 4 * Math.min(most, Math.max(least, work.maxTokens ?? most))
  const files = work.verifiedMemTraceCitations
    .slice(0, mostFiles)
    .map(({ diskHash, relPath }) => `- ${relPath} (sha256:${diskHash.slice(0, 12)})`)
  const whole = [
    '<frontier_rescue_brief>',
    `Pinned User Goal:\n${work.immutableUserGoal.trim().slice(0, longest.goal)}`,
    files.length > 0 ? `Verified MemTrace Files:\n${files.join('\n')}` : 'Verified MemTrace Files: (none)',
    `Git Diff Summary:\n${(work.gitDiffStat.trim() || '(clean working tree)').slice(0, longest.diff)}`,
    `Local Blocker / Escalation Trigger:\n${work.blockerSummary.trim().slice(0, longest.blocker)}`,
    '</frontier_rescue_brief>',
  ].join('\n\n')
  const isShort = Buffer.byteLength(whole) <= mostBytes
  // The newline and the closing take 28 bytes, so the 32 held back keep the brief within its limit
  // with the end tag in place.
  const brief = isShort ? whole : `${whole.slice(0, charactersIn(whole, mostBytes - 32))}\n${closing}`
  return { brief, estimatedTokens: estimateTokens(brief) }
}
