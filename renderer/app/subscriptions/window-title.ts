import { subscription } from '#platform/page/index.ts'
import type { AppModel } from '../model/app-model.ts'
import { conversationDisplayTitle } from '../model/conversations.ts'

/** Names the window after its chat, so that one finds it among others, and tells in it how many chats wait for an answer. */
export const windowTitle = (model: AppModel) => nameWindow({ title: titleOf(model) })

const nameWindow = subscription<never, { title: string }>('vantrel/AppWindowTitle', (_, { title }) => {
  document.title = title
})

export function titleOf({ chatStates, conversationId, conversations }: AppModel): string {
  const shown = conversations.find(({ id }) => id === conversationId)
  const name = shown ? `${conversationDisplayTitle(shown)} – Vantrel` : 'Vantrel'
  const waiting = Object.values(chatStates).filter((state) => state === 'waiting').length
  return waiting > 0 ? `(${waiting}) ${name}` : name
}
