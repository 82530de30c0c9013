import { Port, perItem, port } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { requestsIn } from '../../app/model/requests.ts'
import type { AppMessage } from '../../app/model/transcript.ts'
import { speakableText } from '../../voice/chat/speakable-text.ts'
import { questionFieldLabel } from '../cards/question-answers.ts'
import { wantedCall } from '../cards/wanted-call.ts'

/** Enough to know whether one wants to go and read the rest. */
const MOST_CHARS = 600
/** Later it would only be found a second time, by those who read the page to its end. */
const HEARD_MS = 10_000

/** Tells those who can't see the page that an answer has come, or that an agent waits for one. */
export const SpokenNews = ({ model }: { model: AppModel }) => (
  <Port of={SayWhatIsNew} args={newsOf(model)}>
    <div class="vx-sr-only" role="status" data-testid="app-spoken-news" />
  </Port>
)

interface News {
  readonly conversationId: string
  /** What the agent waits for; empty when that is nothing. */
  readonly asked: string
  readonly working: boolean
  /** The last answer; empty while there may come more of it. */
  readonly answer: string
}

function newsOf(model: AppModel): News {
  const { conversationId, messages, streaming, submitting } = model
  const working = streaming || submitting
  const last = messages.at(-1)
  return {
    conversationId,
    asked: askedIn(model),
    working,
    answer: !working && last?.role === 'assistant' ? answerOf(last) : '',
  }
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
      const hasEnded = before.working && !news.working && news.conversationId === before.conversationId
      if (news.asked !== before.asked) say(news.asked && `Waiting on you: ${news.asked}`)
      else if (hasEnded) say(news.answer)
      else if ((news.working && !before.working) || news.conversationId !== before.conversationId) say('')
    },
    detach: () => clearTimeout(forgetting),
  }
})
