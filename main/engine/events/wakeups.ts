import type { AssistantMessage, EngineSessionMessage } from '#platform/engine/index.ts'
import type { SessionWakeup } from '#shared/contracts/agent-work.ts'
import { timelineOf } from './activity.ts'
import { toolCallEnd } from './tool-call.ts'

/**
 * The turns that an agent began by itself, because something that it had left running reported back. The one that still
 * runs isn't among them.
 */
export function buildSessionWakeups(transcript: readonly EngineSessionMessage[]): SessionWakeup[] {
  const wakeups: SessionWakeup[] = []
  let idle = true
  let answers: AssistantMessage[] | null = null
  const close = (ending: string, endedAt: number) => {
    if (answers?.length) wakeups.push(wakeupOf(answers, ending, endedAt))
    answers = null
  }
  for (const message of transcript) {
    switch (message.type) {
      case 'synthetic':
        if (idle && isReport(message)) answers = []
        break
      case 'assistant':
        idle = false
        answers?.push(message)
        break
      case 'user':
        // From here on it is the person's turn.
        idle = false
        close('finished', message.time.created)
        break
      case 'idle':
        idle = true
        close(endings[message.outcome], message.time.created)
    }
  }
  return wakeups.filter(({ acknowledgedQuietly, activity, errorText, text }) =>
    Boolean(acknowledgedQuietly || activity.length > 0 || errorText || text),
  )
}

const endings = { succeeded: 'finished', failed: 'error', interrupted: 'interrupted' }

/** Other synthetic messages tell the agent something without asking for an answer. */
const isReport = ({ metadata, text }: Extract<EngineSessionMessage, { type: 'synthetic' }>) =>
  metadata?.source === 'subagent' || text.includes('<background-result')

function wakeupOf(answers: readonly AssistantMessage[], ending: string, endedAt: number): SessionWakeup {
  const { id, time } = answers[0]!
  const parts = answers.flatMap(({ content }) => content)
  const lastNote = parts.findLastIndex(isAcknowledgement)
  const worthTelling = answers.map((answer) => ({
    ...answer,
    content: answer.content.filter((part) => !isAcknowledgement(part)),
  }))
  const { activity, reply } = timelineOf(id, worthTelling)
  const errorText = answers.at(-1)?.error?.message.trim() ?? ''
  const quiet = lastNote >= 0 && !parts.slice(lastNote).some((part) => part.type === 'text' && part.text.trim())
  const acknowledged = quiet && !errorText && ending === 'finished'
  return {
    id,
    text: reply,
    activity,
    errorText,
    ending: acknowledged ? 'acknowledged' : ending,
    ...(acknowledged && { acknowledgedQuietly: true }),
    createdMs: time.created,
    durationMs: Math.max(0, endedAt - time.created),
  }
}

/** The agent took note and has nothing to say. */
function isAcknowledgement(part: AssistantMessage['content'][number]): boolean {
  if (part.type !== 'tool' || part.name !== 'ack_notification' || part.state.status !== 'completed') return false
  return isAcknowledged(toolCallEnd(part.state).output)
}

/** What the tool for it answers when it has accepted. */
export const isAcknowledged = (output: string): boolean => output.trim() === 'Acknowledged.'
