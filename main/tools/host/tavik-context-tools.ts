/*
 * Gives an agent read-only access to what its parent session knows. One list drives both exports:
 * it is mapped to the catalogue entries, and the handler looks up the called name in it. The
 * handler settles which session is meant, then lets the tool's `read` fetch the answer from the
 * backend.
 */
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import type { HostBackend } from './host-backend.ts'
import { describeTool, string } from './host-tool.ts'
import { ToolArguments } from './tool-arguments.ts'

/**
 * Narrowed to one method, so that `read` can't call anything that changes state without a type
 * error.
 */
type LedgerReader = Pick<HostBackend, 'getAgentTavikLedger'>
type ReadContext = (backend: LedgerReader, sessionId: string | undefined) => Promise<JsonRecord>

/** What an agent that works for Agent Tavik may read of its parent's knowledge. */
const tools: readonly { readonly name: string; readonly description: string; readonly read: ReadContext }[] = [
  {
    name: 'GetTavikSymbolicLedger',
    description:
      "Read-only snapshot of the parent Agent Tavik session's TavikSymbolicStateLedger (goal contract, compaction-immune constraints, confirmed invariants, active hypotheses, falsified dead-ends, and subgoals).",
    // The fallback covers a backend without this method; an error that the method throws still
    // reaches the caller.
    read: async (backend, sessionId) =>
      (await backend.getAgentTavikLedger?.({ sessionId })) ?? {
        ok: false,
        error: 'Agent Tavik symbolic ledger is not configured on this host.',
      },
  },
  {
    name: 'GetStepZeroBriefing',
    description:
      "Read-only snapshot of the parent Agent Tavik session's deterministic Step-Zero workspace/git/toolchain briefing.",
    // Briefings aren't kept after the model has read them.
    read: async (_, sessionId) => ({ ok: true, sessionId: sessionId ?? null, stepZeroBriefing: null }),
  },
  {
    name: 'ListFalsifiedDeadEnds',
    description:
      'Read-only list of falsified approaches and counterexamples in the parent Agent Tavik session that MUST NOT be repeated.',
    // A missing method, a ledger that isn't a record and a list that isn't an array all end in an
    // empty list with `ok: true`.
    async read(backend, sessionId) {
      const answer = await backend.getAgentTavikLedger?.({ sessionId })
      const deadEnds = recordOf(answer?.ledger)?.falsifiedDeadEnds
      return { ok: true, sessionId: sessionId ?? null, falsifiedDeadEnds: Array.isArray(deadEnds) ? deadEnds : [] }
    },
  },
]

export const tavikContextMcpTools = tools.map((tool) => describeTool({ ...tool, properties: { sessionId: string } }))

/** `parentSessionId` stands in the address that the agent was given; an argument counts more. */
export async function handleTavikContextToolCall(
  backend: LedgerReader,
  name: string,
  given: unknown,
  parentSessionId?: string,
): Promise<JsonRecord> {
  const tool = tools.find((each) => each.name === name)
  if (!tool) throw new Error(`Unknown read-only tavik-context MCP tool: ${name}`)
  // A blank argument counts as missing and falls back to the address. `||` turns a blank address
  // into undefined too, so `read` never gets an empty id.
  return tool.read(backend, new ToolArguments(given).text('sessionId') ?? (parentSessionId?.trim() || undefined))
}
