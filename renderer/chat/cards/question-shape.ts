import { tagged } from '#platform/page/index.ts'
import type { QuestionField } from '#shared/contracts/questions.ts'
import type { QuestionAnswers } from './question-answers.ts'

export interface QuestionCardShape {
  props: {
    questionId: string
    sessionId: string
    title: string
    fields: readonly QuestionField[]
    /** Others are asked first: it begins as one line, and opens when its turn comes. */
    behind?: boolean
    disabled?: boolean
    submitting?: boolean
    /** Why the last answer was not taken. */
    error?: string
    testId?: string
  }
  model: {
    answers: QuestionAnswers
    collapsed: boolean
    /** Nobody has opened it yet. */
    waitsBehind: boolean
    validationError: string | null
  }
  messages: {
    UpdatedTextField: { key: string; value: string }
    PickedOption: { key: string; value: string }
    SelectedCustomOption: { key: string }
    UpdatedCustomText: { key: string; value: string }
    ToggledBooleanField: { key: string; checked: boolean }
    ToggledMultiOption: { key: string; value: string; checked: boolean }
    ToggledCollapsed: {}
    CameFirst: {}
    ClickedSubmit: {}
    ClickedCancel: {}
  }
  events: {
    Submitted: { questionId: string; sessionId: string; answerJson: string }
    Cancelled: { questionId: string; sessionId: string }
  }
}

export const Msg = tagged<QuestionCardShape['messages']>()
export const Event = tagged<QuestionCardShape['events']>()
