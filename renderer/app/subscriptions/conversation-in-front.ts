import { subscription } from '#platform/page/index.ts'
import { postDesktopMessage } from '../../host-bridge/channel.ts'

/**
 * Each window may show another conversation, but the host follows only one: that of the window in which the person works.
 * Else the folder that is chosen here would become that of a conversation there. What was chosen for a new chat here holds
 * again.
 */
export const conversationInFront = subscription<never, { conversationId: string; cwd: string }>(
  'vantrel/AppInFront',
  (_, { conversationId, cwd }) => {
    const tell = () => postDesktopMessage({ method: 'setConversation', conversationId, cwd, isBack: true })
    addEventListener('focus', tell)
    return () => removeEventListener('focus', tell)
  },
)
