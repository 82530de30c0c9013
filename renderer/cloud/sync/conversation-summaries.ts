import { listOf, numberOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'

/** One conversation as the sidebar lists it. */
export interface ConversationSummary {
  id: string
  title: string
  /** From a prompt that can be put back. It is shown until the next one gives a title. */
  undoneTitle?: string
  /** The folder that it works in. */
  workspace: string
  /** The device on which it began; empty for conversations that are kept on this machine alone. */
  sourceDevice: string
  updatedMs: number
  pinned?: boolean
  projectId?: string
  /** Whose cloud has it. What happens to it without the cloud concerns that account, too. */
  accountId?: string
}

/** Asks for the pinned and the newest ones. */
export const CONVERSATION_LIST = { archived: false, limit: 50 }

/** Of what was said since then, a list tells all. Pinned ones may be older, and some of its rows show nothing. */
export const toldSince = (
  list: readonly ConversationSummary[],
  rows: number,
  limit = CONVERSATION_LIST.limit,
): number =>
  rows < limit ? 0 : Math.min(...list.map(({ pinned, updatedMs }) => (pinned ? Number.MAX_SAFE_INTEGER : updatedMs)))

/** The backend's conversations as the sidebar lists them, newest first: not archived ones, and none without a word. */
export function toConversationSummaries(rows: unknown, accountId = ''): readonly ConversationSummary[] {
  const byId = new Map<string, ConversationSummary>()
  for (const summary of listOf(rows, readSummary)) {
    const known = byId.get(summary.id)
    if (!known || summary.updatedMs >= known.updatedMs) byId.set(summary.id, summary)
  }
  const newestFirst = [...byId.values()].toSorted((a, b) => b.updatedMs - a.updatedMs)
  return accountId ? newestFirst.map((summary) => ({ ...summary, accountId })) : newestFirst
}

function readSummary(value: unknown): ConversationSummary | null {
  const row = recordOf(value)
  const id = trimmedTextOf(row?.externalId)
  const isHidden = row?.archived === true || row?.deleting === true || row?.isSideChat === true
  if (!row || !id || isHidden || lastEventSeqOf(row) <= 0) return null
  const projectId = trimmedTextOf(row.projectId)
  return {
    id,
    title: trimmedTextOf(row.title) ?? '',
    workspace: trimmedTextOf(row.workspace) ?? '',
    sourceDevice: trimmedTextOf(row.sourceDevice) ?? '',
    updatedMs: [row.updatedMs, row.createdMs].map(numberOf).find((ms) => ms !== undefined && ms > 0) ?? 0,
    ...(row.pinned === true && { pinned: true }),
    ...(projectId && { projectId }),
  }
}

const lastEventSeqOf = (row: { readonly lastEventSeq?: unknown }) => numberOf(row.lastEventSeq) ?? 0
