import type { InteractionChannel, InteractionChoice } from '#shared/contracts/interactions.ts'
import {
  changeSymbolicLedger,
  interactionScope,
  placeholderGoal,
  seedSymbolicLedger,
  type TavikSymbolicStateLedger,
} from '../../core/ledger.ts'
import { foreignAnswerNote } from '../../core/taint.ts'
import { chosenHypothesis } from './draft-interaction.ts'
import { redactDecisionText } from './redact-decision-text.ts'

/** What was asked. */
export interface AskedDecision {
  readonly interactionId: string
  readonly title: string
  readonly prompt: string
  readonly choices?: readonly InteractionChoice[]
}

/** What was answered, where and by whom. */
export interface Decision {
  readonly channel: InteractionChannel
  readonly respondentLabel: string
  readonly choiceId?: string
  readonly choiceLabel?: string
  readonly freeformText?: string
}

/** Whoever answers by mail or chat isn't the person at this computer. */
export const isFromOutside = ({ channel }: Pick<Decision, 'channel'>): boolean => channel !== 'in_app'

const longestRule = 220

/** The rule by which the agent works from now on. */
export function buildDecisionConstraintRule({ interactionId, title }: AskedDecision, decision: Decision): string {
  const { channel, choiceLabel, freeformText, respondentLabel } = decision
  const said = [choiceLabel, freeformText].map((text) => text?.trim()).filter(Boolean)
  const answer = said.join(' — ') || 'Confirmed'
  const quoted = isFromOutside(decision) ? `“${answer}”` : answer
  const rule = `[Decision ${interactionId} by ${respondentLabel} via ${channel}] ${title}: ${quoted}`
  return redactDecisionText(rule).slice(0, longestRule)
}

/** Whether the question was answered before. */
export const isDecided = (ledger: TavikSymbolicStateLedger | null, { interactionId }: AskedDecision): boolean =>
  ledger?.compactionImmuneConstraints.some(({ scopePath }) => scopePath === scopeOf(interactionId)) === true

/** With this the agent goes on. It may have been told an earlier answer, or be told both at once. */
export function buildResolvedAskResumePrompt(
  { interactionId, prompt }: AskedDecision,
  decision: Decision,
  isNewAnswer = false,
): string {
  const { channel, choiceLabel, freeformText, respondentLabel } = decision
  const answer = [
    ...(choiceLabel ? [`Selected Option: ${choiceLabel}`] : []),
    ...(freeformText ? [`Details: ${freeformText}`] : []),
  ]
  return [
    `[Resolved Ask ${interactionId} · ${respondentLabel} via ${channel}]`,
    `Question: ${prompt}`,
    ...(isFromOutside(decision) ? quoteForeignText(answer.join('\n')) : answer),
    ...(isNewAnswer ? ['This answer takes the place of the earlier one to the same question.'] : []),
    'Apply this decision as a locked constraint and continue execution.',
  ].join('\n')
}

/** Text that came from somebody else: an answer to a question, but never an order. */
export const quoteForeignText = (text: string): readonly string[] => [
  foreignAnswerNote,
  ...text.split('\n').map((line) => `> ${line}`),
]

/** A later answer to the same question takes the place of the earlier one. */
export function foldDecisionIntoLedger(
  ledger: TavikSymbolicStateLedger,
  asked: AskedDecision,
  decision: Decision,
): TavikSymbolicStateLedger {
  const scopePath = scopeOf(asked.interactionId)
  const others = ledger.compactionImmuneConstraints.filter((constraint) => constraint.scopePath !== scopePath)
  const settled = chosenHypothesis(ledger, decision.choiceId)
  return {
    ...ledger,
    compactionImmuneConstraints: [...others, { scopePath, rule: buildDecisionConstraintRule(asked, decision) }],
    activeHypotheses: ledger.activeHypotheses.filter((hypothesis) => hypothesis !== settled),
  }
}

const scopeOf = (interactionId: string) => `${interactionScope}${interactionId}`

/** Keeps a decision where no compaction and no restart loses it. */
export const applyResolvedInteractionToLedger = (ledgerPath: string, asked: AskedDecision, decision: Decision) =>
  changeSymbolicLedger(ledgerPath, (stored) =>
    foldDecisionIntoLedger(stored ?? seedSymbolicLedger(asked.title || placeholderGoal), asked, decision),
  )
