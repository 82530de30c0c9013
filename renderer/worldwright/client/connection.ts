import { worldSocketUrl } from '../net/lan-worlds.ts'
import { pageOrigin } from '../net/own-server.ts'
import { decodeServerMessage, PROTOCOL_VERSION, protocolCapabilities } from '../net/protocol.ts'
import { handleServerMessage } from './server-messages.ts'
import type { Connection, WorldwrightSession } from './session.ts'

const RETRY_MS = 1200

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
  session.connection = { ...rest, httpOrigin, sessionGen: 0 }
  const former = { kickedReason: undefined, lockBanner: undefined, outageConflict: undefined }
  session.patch({ mode: 'connecting', isLanSession: httpOrigin !== '', ...former })
  openSocket(session, session.connection)
}

/** A world of the server that the page came from. */
export function connectCloudWorld(session: WorldwrightSession, worldId: string): void {
  connectWorldEndpoint(session, { worldId, wsUrl: worldSocketUrl(pageOrigin(), worldId) })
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

function openSocket(session: WorldwrightSession, connection: Connection) {
  const isCurrent = () => session.connection === connection && connection.socket === socket
  const retry = () => {
    connection.socket = undefined
    session.patch({ mode: 'reconnecting' })
    connection.retry = setTimeout(openSocket, RETRY_MS, session, connection)
  }

  let socket: WebSocket
  try {
    socket = new WebSocket(connection.wsUrl)
  } catch {
    return retry() // for instance a page that came over https may not speak to this address
  }
  connection.socket = socket
  socket.onopen = () => isCurrent() && greet(session, connection)
  socket.onmessage = ({ data }) => {
    const message = isCurrent() ? decodeServerMessage(String(data), session.authoritativeWorld) : undefined
    if (message) handleServerMessage(session, message)
  }
  socket.onclose = () => {
    if (isCurrent()) retry()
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
