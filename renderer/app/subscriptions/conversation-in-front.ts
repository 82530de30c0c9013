import { subscription } from '#platform/page/index.ts'
import { postDesktopMessage } from '../../host-bridge/channel.ts'

/**
 * Each window may show another conversation, but the host follows only one: that of the window in which the person works.
 * Else the folder that is chosen here would become that of a conversation there.
 */
export const conversationInFront = subscription<never, { conversationId: string }>(
  'vantrel/AppInFront',
  (_, { conversationId }) => {
    const tell = () => postDesktopMessage({ method: 'setConversation', conversationId, isBack: true })
    addEventListener('focus', tell)
    return () => removeEventListener('focus', tell)
  },
)
