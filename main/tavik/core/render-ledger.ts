/*
 * Turns a ledger into the text that a model reads. Each filled list becomes a section with a
 * heading and one line per item, and the sections stand between a pair of tags, with the goal
 * first. The checkpoint takes that whole text into its own tags, between a line that names the
 * epoch and its trigger and the summary of the conversation.
 */
import { checkpointTag } from '../../harness/core/checkpoint.ts'
import type { TavikSymbolicStateLedger } from './ledger.ts'

/** What a model reads of the ledger. Empty lists are left out. */
export function renderSymbolicStateLedger(ledger: TavikSymbolicStateLedger): string {
  // Gives an array of one section or an empty array, so that spreading it into the list below
  // leaves no blank paragraph where a section is missing.
  const list = <Item>(heading: string, items: readonly Item[], line: (item: Item) => string) =>
    items.length > 0 ? [[heading, ...items.map((item) => `- ${line(item)}`)].join('\n')] : []
  return [
    '<tavik_symbolic_state_ledger>',
    `[GOAL CONTRACT]\n${ledger.goalContract.verbatimPrompt}`,
    ...list('[ACCEPTANCE CHECKS]', ledger.goalContract.acceptanceChecks, (check) => check),
    ...list(
      '[COMPACTION-IMMUNE CONSTRAINTS]',
      ledger.compactionImmuneConstraints,
      ({ rule, scopePath }) => `(${scopePath}) ${rule}`,
    ),
    ...list(
      '[CONFIRMED INVARIANTS]',
      ledger.confirmedInvariants,
      ({ fact, id, witnessSeq }) => `[${id} @ seq ${witnessSeq}] ${fact}`,
    ),
    ...list(
      '[ACTIVE HYPOTHESES]',
      ledger.activeHypotheses,
      ({ claim, distinguishingProbe: probe, id }) => `[${id}] ${claim}${probe ? ` (probe: ${probe})` : ''}`,
    ),
    ...list(
      '[FALSIFIED DEAD ENDS — DO NOT REPEAT]',
      ledger.falsifiedDeadEnds,
      ({ approachSignature, counterexampleSummary, witnessSeq }) =>
        `sig="${approachSignature}" @ seq ${witnessSeq}: ${counterexampleSummary}`,
    ),
    ...list(
      '[MONOTONIC SUBGOALS]',
      ledger.subgoals,
      ({ id, status, title, verifyCommand }) => `[${status}] ${id}: ${title} (verify: \`${verifyCommand}\`)`,
    ),
    '</tavik_symbolic_state_ledger>',
  ].join('\n\n')
}

/** Stands for the older part of a conversation when a new epoch begins. */
export function renderConversationCheckpoint(
  ledger: TavikSymbolicStateLedger,
  summary: string,
  trigger: string,
  epoch: number,
): string {
  const parts = [
    `<${checkpointTag}>`,
    `[Agent Tavik Epoch ${epoch} Recompile — trigger=${trigger}]`,
    renderSymbolicStateLedger(ledger),
    summary.trim(),
  ]
  // A summary of nothing but spaces is '' after trimming and is dropped here; otherwise the join
  // would put empty lines before the closing tag.
  return `${parts.filter(Boolean).join('\n\n')}\n</${checkpointTag}>`
}
