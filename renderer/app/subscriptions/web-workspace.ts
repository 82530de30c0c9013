import { subscription } from '#platform/page/index.ts'
import type { WebIdeAdapter } from '../../cloud/web-ide/web-ide-adapter.ts'
import { postDesktopMessage } from '../../host-bridge/channel.ts'
import type { AppMessage } from '../model/transcript.ts'

/** In a plain browser, the workspace is that of the shown conversation in the cloud, which has to be told of it. */
export const webWorkspace = subscription<never, { conversationId: string; messages: readonly AppMessage[] }>(
  'vantrel/AppWebWorkspace',
  (_, { conversationId, messages }) => {
    void openAdapter().then((adapter) => {
      adapter?.setActiveConversation(conversationId)
      adapter?.setTranscriptMessages(messages)
    })
  },
)

let opened: Promise<WebIdeAdapter | null> | undefined

/** Null in the program of a phone, which answers itself. */
const openAdapter = () => {
  opened ??= import('../../cloud/web-ide/install-web-ide-bridge.ts').then(({ installWebIdeBridge }) =>
    installWebIdeBridge({ postAppNative: (message) => void postDesktopMessage(message) }),
  )
  return opened
}
