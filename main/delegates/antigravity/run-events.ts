/*
 * Turns the events of an agent's runner into steps of a run, and carries people's answers back to
 * the runner. The returned handler keeps two maps between calls: one lets a closed request end its
 * card, the other gathers the output of running tools between pauses. In a confined run permission
 * requests get no card, and the auto-approval rules decide them; either way the decision goes back
 * through replyPermission.
 */
import { isDelegateToolCallAutoApprovable } from '../auto-approval.ts'
import type { DelegateRun, DelegateRuns, PermissionCard } from '../runs.ts'
import type { AcpAgentRunner } from './runner/acp-agent-runner.ts'
import type { AcpAgentRunnerEvent, AcpPermissionPrompt, AcpPlanProjection, AcpToolActivity } from './runner-events.ts'

export interface RunLimits {
  /** Nobody is asked: the rules for a copy of the project decide. */
  readonly isConfined: boolean
  /**
   * Matters only together with isConfined: it is passed to the auto-approval rules and not looked
   * at when a person is asked.
   */
  readonly isReadOnly: boolean
}

/** Commands print faster than anybody reads. */
const outputPauseMs = 200
/**
 * In characters, counted from the end: of 10000 printed, the last 4000 are shown while the tool
 * runs. The final step carries the output uncut.
 */
const outputShown = 4000

/** Shows people what an agent does in a run, and brings their answers back to it. */
export function showRun(
  runs: DelegateRuns,
  run: DelegateRun,
  runner: Pick<AcpAgentRunner, 'replyPermission' | 'replyQuestion'>,
  limits: RunLimits,
): (event: AcpAgentRunnerEvent) => void {
  const cards = new Map<string, AbortController>()
  const cardSignal = (requestId: string) => {
    const card = new AbortController()
    cards.set(requestId, card)
    return card.signal
  }

  const askPermission = async (prompt: AcpPermissionPrompt) => {
    const { requestId } = prompt
    if (limits.isConfined) {
      runner.replyPermission(requestId, { isApproved: await isHarmless(prompt, run, limits) })
      return
    }
    const answer = await runs.askPermission(run, cardOf(prompt), cardSignal(requestId))
    // No answer counts as a refusal.
    const reply = answer?.reply ?? 'reject'
    runner.replyPermission(requestId, { isApproved: reply !== 'reject', always: reply === 'always' })
  }

  /** What running tools have printed since the page has heard of it. */
  const printed = new Map<string, string>()
  const tellPrinted = (id: string) => {
    const output = printed.get(id)
    if (printed.delete(id) && output) runs.step(run, { kind: 'output', id, output })
  }

  const showTool = ({
    diffText,
    executedModel,
    label,
    outputText,
    status,
    toolCallId: id,
    ...tool
  }: AcpToolActivity) => {
    const command = `${label}${executedModel ? ` [${executedModel}]` : ''}`
    if (status === 'started') runs.step(run, { kind: 'ask', id, command, filePath: '' })
    else if (status === 'progress') {
      // Only the first progress after a pause starts a timer. Later ones replace the waiting text,
      // so ten updates within 200 ms make one step with the newest output.
      if (!printed.has(id)) setTimeout(tellPrinted, outputPauseMs, id).unref()
      printed.set(id, outputText.slice(-outputShown))
    } else {
      // Must come before the final step: a timer that is still pending then finds nothing, and
      // sends no old output after the result.
      printed.delete(id)
      // Without an exit code of its own, a completed tool counts as 0, a failed or cancelled one
      // as 1.
      const exit = tool.exitCode ?? (status === 'completed' ? 0 : 1)
      const output = [outputText, diffText].filter(Boolean).join('\n')
      runs.step(run, { kind: 'command', id, command, exit, timed_out: false, output })
    }
  }

  return (event) => {
    // Kinds without a case, such as usage or session_title, are dropped here.
    switch (event.kind) {
      case 'thought_delta':
        runs.step(run, { kind: 'thought', text: event.text })
        break
      case 'text_delta':
        runs.step(run, { kind: 'reply', text: event.text })
        break
      case 'tool':
        showTool(event.tool)
        break
      case 'plan':
        runs.step(run, { kind: 'thought', text: planText(event.plan) })
        break
      case 'permission_requested':
        void askPermission(event.prompt)
        break
      case 'question_requested': {
        const { fields, requestId, title } = event.prompt
        const answered = runs.askQuestion(run, { title, fields }, cardSignal(requestId))
        void answered.then((answers) => runner.replyQuestion(requestId, answers))
        break
      }
      case 'request_closed':
        // Confined requests have no entry, hence the optional call.
        cards.get(event.requestId)?.abort()
        cards.delete(event.requestId)
    }
  }
}

function planText({ entries, markdown = '' }: AcpPlanProjection): string {
  const steps = entries.map(({ content, status }) => `[${status}] ${content}`)
  return `\n${[markdown, ...steps].filter(Boolean).join('\n')}\n`
}

/**
 * Any warning other than null counts, even an empty one.
 */
const isHarmless = (
  { command, paths, securityWarning, title }: AcpPermissionPrompt,
  run: DelegateRun,
  { isReadOnly }: RunLimits,
) =>
  isDelegateToolCallAutoApprovable({
    toolOrTitle: title,
    commandText: command,
    filePaths: paths,
    worktreeRoot: run.record.directory,
    hasSecurityWarning: securityWarning !== null,
    readOnlyMode: isReadOnly,
  })

/**
 * The first resource is the command if there is one, otherwise a path, otherwise the details. With
 * the title "Edit", no command and the path "a.txt", the message is "Edit: a.txt"; without
 * resources it is the title alone.
 */
function cardOf({ command, details, options, paths, securityWarning, title }: AcpPermissionPrompt): PermissionCard {
  const resources = [command, ...paths, details].filter(Boolean)
  const warning = securityWarning === null ? '' : `\nWarning: ${securityWarning}`
  // Titles often only repeat the command.
  const wish = command && title.includes(command) ? 'Antigravity wants to run' : title
  return {
    action: title,
    resources,
    message: [wish, ...resources.slice(0, 1)].join(': ') + warning,
    ...(warning && { defaultToNo: true }),
    ...(!options.some(({ kind }) => kind === 'allow_always') && { suppressAlwaysAllowRule: true }),
  }
}
