/*
 * Walks the conversation from its newest message back and gives the first checklist it meets.
 * Assistant messages are asked for their checklist calls, user messages for the plan line of a
 * compacted summary, so a newer call outranks an older summary.
 */
import { listOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { isCompactedContextText, summaryHeadings } from '../core/checkpoint.ts'
import type { PlainMessage, PlainToolCall } from '../core/messages.ts'

/**
 * The agent's newest checklist on one line, also one that only an earlier summary still has. "" without one: no tool would
 * show it to the agent again.
 */
export function currentPlan(messages: readonly PlainMessage[]): string {
  for (const message of messages.toReversed()) {
    const plans = message.role === 'assistant' ? message.toolCalls.map(planOfCall) : [planInSummary(message)]
    // In one message the last call wins. Only undefined means no plan: a cleared checklist gives
    // "", which ends the search, so no older one returns.
    const plan = plans.findLast((each) => each !== undefined)
    if (plan !== undefined) return plan
  }
  return ''
}

function planOfCall({ args, name }: PlainToolCall): string | undefined {
  const input = parseRecord(args) ?? {}
  const isPlan = name === 'todowrite' || (name === 'call_dynamic_tool' && input.toolName === 'todowrite')
  // A dynamic call nests the checklist under `arguments`; a direct one has it at the top.
  const { todos } = recordOf(input.arguments) ?? input
  return isPlan ? listOf(todos, stepOf).join('; ') : undefined
}

function stepOf(todo: unknown): string {
  const { content, status } = recordOf(todo) ?? {}
  return `[${textOf(status) ?? 'pending'}] ${(textOf(content) ?? '').replace(/\s+/g, ' ')}`
}

function planInSummary({ role, text }: PlainMessage): string | undefined {
  if (role !== 'user' || !isCompactedContextText(text)) return
  const line = text.split('\n').find((each) => each.startsWith(summaryHeadings.plan))
  return line?.slice(summaryHeadings.plan.length)
}
