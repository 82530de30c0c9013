import { Port, perItem, port } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { isShownInCloud } from '../../app/model/conversations.ts'
import { requestsIn } from '../../app/model/requests.ts'
import { type AppMessage, canPutBack } from '../../app/model/transcript.ts'
import { namesApart } from '../../base/file-names.ts'
import { inShort } from '../../base/one-line.ts'
import { speakableText } from '../../voice/chat/speakable-text.ts'
import { questionFieldLabel } from '../cards/question-answers.ts'
import { wantedCall } from '../cards/wanted-call.ts'
import { whatIsUndone } from '../transcript/undone-turn.tsx'

/** Enough to know whether one wants to go and read the rest. */
const MOST_CHARS = 600
/** Later it would only be found a second time, by those who read the page to its end. */
const HEARD_MS = 10_000

/** Tells those who can't see the page what they would wait for: that an agent works, what it answers, and what it asks. */
export const SpokenNews = ({ model }: { model: AppModel }) => (
  <Port of={SayWhatIsNew} args={newsOf(model)}>
    <div class="vx-sr-only" role="status" data-testid="app-spoken-news" />
  </Port>
)

interface News {
  readonly chatGen: number
  /** What the agent waits for; empty when that is nothing. */
  readonly asked: string
  readonly working: boolean
  /** The last reply that is complete. */
  readonly answer: { readonly id: string; readonly text: string }
  /** What was taken back; empty when that is nothing, null while the chat is loaded. */
  readonly undone: string | null
}

function newsOf(model: AppModel): News {
  const { chatGen, messages, streaming, submitting } = model
  const working = streaming || submitting
  const reply = messages.findLast((message) => message.role === 'assistant' && !message.streaming)
  // Whoever speaks into an answer knows that it ends there.
  const isCutOff = working && reply?.stopped
  return {
    chatGen,
    asked: askedIn(model),
    working,
    answer: { id: reply?.id ?? '', text: reply && !isCutOff ? answerOf(reply) : '' },
    undone: messages.length > 0 || model.undone ? undoneIn(model) : null,
  }
}

function undoneIn(model: AppModel): string {
  if (!model.undone || !canPutBack(model)) return ''
  const { unclearFiles } = model.undone
  return `${whatIsUndone(unclearFiles, isShownInCloud(model))} ${inShort(namesApart(unclearFiles))}`.trim()
}

function askedIn({ conversationId, pendingPermissions, pendingQuestions }: AppModel): string {
  const [permission] = requestsIn(conversationId, pendingPermissions)
  if (permission) {
    const { title, reasons, targets } = wantedCall(permission)
    return [title, ...reasons, ...targets].join(' ')
  }
  const [question] = requestsIn(conversationId, pendingQuestions)
  return question ? [...new Set([question.title, ...question.fields.map(questionFieldLabel)])].join(' ') : ''
}

/** A failure is an alert by itself. */
const answerOf = perItem(({ errorText, stopped, text }: AppMessage) => {
  if (errorText) return ''
  if (stopped) return 'Interrupted'
  const said = speakableText(text)
  return said.length > MOST_CHARS ? `${said.slice(0, MOST_CHARS)} …` : said
})

/** The element stays, since screen readers miss what comes together with its element. */
const SayWhatIsNew = port<never, News>('chat/SayWhatIsNew', (element) => {
  let forgetting: ReturnType<typeof setTimeout> | undefined
  const say = (text: string) => {
    clearTimeout(forgetting)
    element.textContent = text
    if (text) forgetting = setTimeout(() => say(''), HEARD_MS)
  }
  return {
    change(news, before) {
      const text = whatIsNew(news, before)
      if (text !== undefined) say(text)
    },
    detach: () => clearTimeout(forgetting),
  }
})

/** Undefined when it was said before. */
function whatIsNew(news: News, before: News): string | undefined {
  if (news.asked !== before.asked) return news.asked && `Waiting on you: ${news.asked}`
  if (news.chatGen !== before.chatGen) return ''
  if (before.working) {
    // The next prompt may have waited for this answer: then the work goes on.
    const isAnswered = news.answer.id !== before.answer.id
    return isAnswered ? news.answer.text : news.working ? undefined : ''
  }
  if (news.working) return 'Working'
  if (news.undone === null || before.undone === null || news.undone === before.undone) return
  return news.undone || 'Turn put back'
}
