/*
 * Brings lines of stream chat into the world, and links a channel to it. While the game is online,
 * a line goes to the server first. Without a usable answer, or in another mode, it is handled in
 * this page: a trigger becomes a command, other text just a line of chat. Linking needs an online
 * world, and the link changes only on an answer that is ok.
 */
import { textOf } from '#shared/json/fields.ts'
import { askServer, type ServerAnswer, worldPath } from '../net/http.ts'
import { withChatLine } from '../world/commands/stream-events.ts'
import { StreamTrigger } from '../world/model.ts'
import { dispatchCommand } from './dispatch.ts'
import { randomPrefixedId } from './random-id.ts'
import type { WorldwrightSession } from './session.ts'

/** Tries out what the people of a stream's chat would do to the world. */
export async function sendDemoStreamChat(
  session: WorldwrightSession,
  typedSender: string,
  typed: string,
): Promise<void> {
  const text = typed.trim()
  if (!text) return
  if (session.state.mode === 'online') {
    const reply = await postToServer(session, typedSender.trim() || 'MarsViewer', text)
    // A refusal is an answer too, so what the server has turned down isn't played here instead.
    if (reply) {
      const reason = reply.ok ? undefined : textOf(reply.body?.reason)
      if (reason) session.notify(reason, 'warn')
      return
    }
  }

  const sender = typedSender || 'MarsViewer'
  const line = { source: 'demo', channel: 'offline_demo', sender, badge: 'SUB', text, wallTimeMs: Date.now() } as const
  const trigger = triggerIn(text)
  if (trigger) {
    const by = { commandId: randomPrefixedId('sc'), actorId: `stream:${typedSender}`, actorName: sender }
    dispatchCommand(session, { kind: 'TriggerStreamEvent', ...by, ...line, trigger })
  } else {
    const streamChat = withChatLine(session.world.streamChat, { id: randomPrefixedId('msg'), ...line })
    session.patch({ world: { ...session.world, streamChat } })
  }
}

/** Links the chat of a stream to the world. */
export async function connectTwitch(session: WorldwrightSession, typedChannel: string): Promise<void> {
  if (!session.hasServer()) return
  if (session.state.mode !== 'online') return session.notify('Share the world first to link Twitch', 'warn')
  const path = worldPath(session.world.manifest.worldId, '/twitch')
  try {
    const { ok, body } = await askServer(path, { origin: session.serverOrigin, json: { channel: typedChannel } })
    if (!ok) return
    // The channel is taken from the server's answer, not from what was typed.
    const twitchChannel = textOf(body?.channel)
    session.patch({ twitchChannel })
    session.notify(body?.connected === true ? `Linked Twitch channel ${twitchChannel}` : 'Twitch unlinked')
  } catch {
    // The former link stays.
  }
}

/** A trigger stands alone, or before more words. */
function triggerIn(text: string): StreamTrigger | undefined {
  // Only literals in lower case can match. For a trigger `t`, both `t` and `T now` are found, but
  // `tnow` isn't.
  const said = text.toLowerCase()
  return StreamTrigger.literals.find((trigger) => said === trigger || said.startsWith(`${trigger} `))
}

/** Nothing without an answer. */
async function postToServer(
  session: WorldwrightSession,
  sender: string,
  text: string,
): Promise<ServerAnswer | undefined> {
  const path = worldPath(session.world.manifest.worldId, '/stream-chat')
  const channel = session.state.twitchChannel ?? 'worldwright_live'
  const json = { source: 'demo', channel, sender, badge: 'SUB', text }
  try {
    const answer = await askServer(path, { origin: session.serverOrigin, json })
    // An answer without a body counts as none, so `sendDemoStreamChat` goes on in this page.
    return answer.body && answer
  } catch {
    return undefined
  }
}
