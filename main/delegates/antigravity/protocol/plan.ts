/*
 * Turns one session update into plan entries, optional markdown or file path, and a signature, or
 * into null when nothing of these is left. A `plan` update and an `update_steps` tool call pass
 * through the same reading of entries, but each has its own status mapping, and only the former
 * can carry markdown or a file path.
 */
import { type JsonRecord, listOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { AcpPlanProjection } from '../runner-events.ts'
import { isUpdateStepsToolCall, toolInput } from './tool-call.ts'

/** What the agent intends to do, as a plan or as the steps of its own tool; null when an update tells nothing of it. */
export function projectAcpPlanSteps(update: JsonRecord): AcpPlanProjection | null {
  const isPlan = update.sessionUpdate === 'plan'
  if (!isPlan && !isUpdateStepsToolCall(update)) return null
  const steps = isPlan ? update.entries : (toolInput(update).steps ?? update.steps)
  const entries = listOf(steps, recordOf).flatMap((step) => {
    // The first field that is not null or undefined is taken before trimming, so a blank `content`
    // drops the step even when it has a title.
    const content = trimmedTextOf(step.content ?? step.title ?? step.text)
    const priority = trimmedTextOf(step.priority)
    const status = trimmedTextOf(step.status) ?? 'pending'
    return content
      ? { content, status: isPlan ? planStatus(status) : stepStatus(status), ...(priority && { priority }) }
      : []
  })
  const markdown = isPlan ? trimmedTextOf(update.markdown ?? update.planMarkdown ?? update.text) : undefined
  const file = recordOf(update.file)
  const filePath = isPlan ? trimmedTextOf(file?.path ?? file?.uri ?? update.filePath) : undefined
  if (entries.length === 0 && !markdown && !filePath) return null
  const plan = { entries, ...(markdown && { markdown }), ...(filePath && { filePath }) }
  // Equal plans give equal signatures, since the string covers entries, markdown and path in a
  // fixed order.
  return { signature: JSON.stringify(plan), ...plan }
}

const planStatus = (status: string) => (status === 'done' ? 'completed' : status)

/**
 * Case is ignored here, unlike for plans: `DONE` becomes `done`, then `completed`. Unlisted words
 * pass in lower case.
 */
const stepStatus = (status: string) => stepStatuses[status.toLowerCase()] ?? status.toLowerCase()

const stepStatuses: Readonly<Record<string, string>> = {
  done: 'completed',
  'in-progress': 'in_progress',
  running: 'in_progress',
  cancelled: 'skipped',
  canceled: 'skipped',
  error: 'failed',
}
