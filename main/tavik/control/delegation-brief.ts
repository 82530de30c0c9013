import { redactBriefSecrets } from '../../base/brief-redaction.ts'
import type { DelegateMode } from '../core/delegate-calls.ts'
import type { TavikSymbolicStateLedger } from '../core/ledger.ts'

export interface DelegationBriefRequest {
  readonly prompt: string
  readonly description: string
  readonly mode: DelegateMode
  readonly verifyCommand?: string
  readonly ledger?: TavikSymbolicStateLedger
  /** Where the other agent will work. */
  readonly folder: string
}

export interface DelegationBrief {
  /** What the other agent knows beside its task. */
  readonly text: string
  readonly prompt: string
  readonly redactedSecrets: number
}

const longestBrief = 6000
const closingTag = '</agent_tavik_delegation_brief>'
const cut = `\n...\n${closingTag}`

/** Tells another agent its limits and what Agent Tavik has found out, without any secret. */
export function buildDelegationBrief(request: DelegationBriefRequest): DelegationBrief {
  const { description, folder, ledger, mode, verifyCommand = '' } = request
  let redactedSecrets = 0
  const clean = (text: string) => {
    const redacted = redactBriefSecrets(text.trim())
    redactedSecrets += redacted.redactedCount
    return redacted.text
  }
  const section = (title: string, lines: readonly string[] = []) =>
    lines.length > 0 ? [`${title}:`, ...lines.map((line) => `  - ${clean(line)}`)] : []
  const named = (name: string, value: string) => (value ? [`${name}: ${value}`] : [])

  const lines = [
    '<agent_tavik_delegation_brief>',
    `mode: ${mode}`,
    `execution_confinement: ${confinements[mode](folder)}`,
    ...named('subtask_summary', clean(description)),
    ...named('local_verification_gate', clean(verifyCommand)),
    ...section(
      'compaction_immune_constraints',
      ledger?.compactionImmuneConstraints.slice(0, 12).map(({ rule, scopePath }) => `(${scopePath}) ${rule}`),
    ),
    ...section(
      'confirmed_invariants',
      ledger?.confirmedInvariants.slice(-12).map(({ fact, id }) => `[${id}] ${fact}`),
    ),
    ...section(
      'falsified_dead_ends_do_not_repeat',
      ledger?.falsifiedDeadEnds
        .slice(-10)
        .map(({ approachSignature, counterexampleSummary }) => `sig="${approachSignature}": ${counterexampleSummary}`),
    ),
    ...section(
      'active_subgoals',
      ledger?.subgoals
        .slice(0, 12)
        .map(({ id, status, title, verifyCommand }) => `[${status}] ${id}: ${title} (verify: ${verifyCommand})`),
    ),
    closingTag,
  ]
  const text = lines.join('\n')
  return {
    text: text.length > longestBrief ? text.slice(0, longestBrief - cut.length) + cut : text,
    prompt: clean(request.prompt),
    redactedSecrets,
  }
}

const confinements: Readonly<Record<DelegateMode, (folder: string) => string>> = {
  read_only: () => 'READ-ONLY scout/review. Do NOT edit, write, or delete files.',
  worktree_patch: (folder) =>
    `Isolated git worktree (${folder}). Do NOT run git push, gh pr, or mutate outside this worktree; Agent Tavik will verify and apply your diff locally.`,
  in_place: (folder) => `Direct workspace (${folder}). Never run git push or destructive git reset.`,
}
