import { worldSocketUrl } from '../net/lan-worlds.ts'
import { pageOrigin } from '../net/own-server.ts'
import { decodeServerMessage, PROTOCOL_VERSION, protocolCapabilities } from '../net/protocol.ts'
import type { WorldCommand } from '../world/commands.ts'
import { redoAlone } from './outage.ts'
import { handleServerMessage } from './server-messages.ts'
import type { Connection, WorldwrightSession } from './session.ts'

const RETRY_MS = 1200
/** A server that is there answers at once. Without a network, the browser may believe in a socket for many minutes. */
const LONGEST_ANSWER_MS = 10_000

export interface WorldEndpoint {
  readonly worldId: string
  readonly wsUrl: string
  /** Of a server nearby. Without it, it is the one that the page came from. */
  readonly httpOrigin?: string
  /** Shown in place of the world's own link. */
  readonly inviteUrl?: string
}

/** Leaves the present server and goes to another one. */
export function connectWorldEndpoint(session: WorldwrightSession, endpoint: WorldEndpoint): void {
  const { httpOrigin = '', ...rest } = endpoint
  session.hangUp()
  session.connection = { ...rest, httpOrigin, sessionGen: 0, unanswered: new Map() }
  const former = { kickedReason: undefined, lockBanner: undefined, outageConflict: undefined }
  session.patch({ mode: 'connecting', isLanSession: httpOrigin !== '', ...former })
  openSocket(session, session.connection)
}

/** A world of the server that the page came from. */
export function connectCloudWorld(session: WorldwrightSession, worldId: string): void {
  connectWorldEndpoint(session, { worldId, wsUrl: worldSocketUrl(pageOrigin(), worldId) })
}

export function sendCommand(session: WorldwrightSession, command: WorldCommand): void {
  const { connection } = session
  if (!connection) return
  const { unanswered } = connection
  unanswered.set(command.commandId, command)
  session.sinceHandedOver?.push(command)
  session.send({ type: 'Command', command })
  setTimeout(() => {
    if (unanswered.has(command.commandId) && session.connection === connection) reconnect(session, connection)
  }, LONGEST_ANSWER_MS)
}

/** Shows that a dropped connection is found again. */
export function simulateDropAndRejoin(session: WorldwrightSession): void {
  const { socket } = session.connection ?? {}
  if (!socket) return
  session.notify('Connection dropped for a test. Rejoining.', 'warn')
  socket.close(4000, 'simulated drop')
}

/** Keeps a seat ticket for the world it was given for. */
export const ticketKey = (httpOrigin: string, worldId: string) => `${httpOrigin || pageOrigin()} ${worldId}`

/** Goes on alone until the server is there again. */
function reconnect(session: WorldwrightSession, connection: Connection) {
  const { socket, unanswered } = connection
  connection.socket = undefined // first: its end is no news any more
  socket?.close()
  session.patch({ mode: 'reconnecting' })
  connection.retry = setTimeout(openSocket, RETRY_MS, session, connection)
  const commands = [...unanswered.values()]
  unanswered.clear()
  if (commands.length > 0) redoAlone(session, commands)
}

function openSocket(session: WorldwrightSession, connection: Connection) {
  const isCurrent = () => session.connection === connection && connection.socket === socket

  let socket: WebSocket
  try {
    socket = new WebSocket(connection.wsUrl)
  } catch {
    return reconnect(session, connection) // for instance a page that came over https may not speak to this address
  }
  connection.socket = socket
  socket.onopen = () => isCurrent() && greet(session, connection)
  socket.onmessage = ({ data }) => {
    const message = isCurrent() ? decodeServerMessage(String(data), session.authoritativeWorld) : undefined
    if (message) handleServerMessage(session, message)
  }
  socket.onclose = () => {
    if (isCurrent()) reconnect(session, connection)
  }
}

/** Goes on with the old session if there was one. */
function greet(session: WorldwrightSession, { worldId, httpOrigin, resumeToken, sessionGen }: Connection) {
  const { actorId, displayName, pubKey } = session.state.identity
  const abilities = { protocolVersion: PROTOCOL_VERSION, capabilities: protocolCapabilities }
  if (resumeToken) return session.send({ type: 'Resume', worldId, actorId, resumeToken, sessionGen, ...abilities })
  const seatTicket = session.seatTickets.get(ticketKey(httpOrigin, worldId))
  session.send({
    type: 'Hello',
    worldId,
    actorId,
    displayName,
    pubKey,
    ...(seatTicket && { seatTicket }),
    ...abilities,
  })
}
