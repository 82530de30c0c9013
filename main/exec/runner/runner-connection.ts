/*
 * Connects the program to a runner over two sockets: one takes commands and brings back their
 * replies, the other brings events. Each socket sends the secret first and is usable once
 * `auth_ok` comes back; the caller gets a connection only when both are. Replies are matched to
 * commands by a rising id, so several commands may be under way at once. The two sockets end
 * together: when either closes, the other is destroyed, the waiting commands fail and `onClose` is
 * called.
 */
import { connect, type Socket } from 'node:net'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import {
  parseMessage,
  type RunnerCommand,
  type RunnerCommands,
  type RunnerDescriptor,
  type RunnerEvent,
  type RunnerMessage,
  readLines,
  sendMessage,
} from './protocol.ts'

/** How to reach a runner; kept on disk for the program's next start. */
export interface ActiveRunnerRecord {
  readonly descriptor: RunnerDescriptor
  readonly bearerToken: string
}

export class DetachedRunnerClientError extends Error {
  override readonly name = 'DetachedRunnerClientError'
}

export interface RunnerConnection {
  readonly runner: ActiveRunnerRecord
  readonly invoke: <Name extends RunnerCommand>(
    cmd: Name,
    args: Parameters<RunnerCommands[Name]>[0],
  ) => Promise<ReturnType<RunnerCommands[Name]>>
  readonly close: () => void
}

interface Listeners {
  /** An event counts as heard as soon as this returns. */
  readonly onEvent: (event: RunnerEvent) => void
  readonly onClose: () => void
}

const authenticationLimitMs = 4000
const commandLimitMs = 10_000

/** Opens both sockets of a runner that knows the secret. */
export async function connectRunner(runner: ActiveRunnerRecord, listeners: Listeners): Promise<RunnerConnection> {
  const { bearerToken, descriptor } = runner
  // By command id. An entry leaves on its reply or its timeout, so a reply that comes too late
  // finds nothing and is dropped.
  const waiting = new Map<number, (reply: RunnerMessage & { type: 'reply' }) => void>()
  const commands = openSocket(descriptor.runnerSocketPath, bearerToken, (message) => {
    if (message.type === 'reply') waiting.get(message.id)?.(message)
  })
  const events = openSocket(descriptor.frontendSocketPath, bearerToken, (message, socket) => {
    if (message.type !== 'event') return
    // The ack goes out only after `onEvent` has returned. If it throws, this event gets no ack and
    // the connection goes on.
    try {
      listeners.onEvent(message.event)
      sendMessage(socket, { type: 'ack', seq: message.event.seq })
    } catch (error) {
      logNonFatalError('detachedRunnerClient', error, message.event.kind)
    }
  })
  const sockets = [commands.socket, events.socket]
  const close = () => {
    for (const socket of sockets) socket.destroy()
  }
  try {
    await Promise.all([commands.isKnown, events.isKnown])
    // One socket may close after its own `auth_ok` while the other is still waiting. Its `close`
    // event is over by then, so the listeners added below would miss it.
    if (sockets.some(({ closed }) => closed)) throw new DetachedRunnerClientError('Runner socket closed')
  } catch (error) {
    close()
    throw error
  }

  let lastId = 0
  let isOpen = true
  // Destroying the other socket brings its `close` event here, too; `isOpen` lets only the first
  // one through.
  const end = () => {
    if (!isOpen) return
    isOpen = false
    close()
    // Each `settle` deletes its own entry during this loop, which a Map allows, and stops its
    // timer.
    for (const [id, settle] of waiting) settle({ type: 'reply', id, ok: false, error: 'Runner socket closed' })
    listeners.onClose()
  }
  for (const socket of sockets) socket.once('close', end)
  return {
    runner,
    close,
    invoke(cmd, args) {
      if (!isOpen) return Promise.reject(new DetachedRunnerClientError('Runner socket is not connected'))
      lastId += 1
      const id = lastId
      return new Promise((resolve, reject) => {
        const fail = (reason: string) => reject(new DetachedRunnerClientError(reason))
        const timer = setTimeout(() => {
          waiting.delete(id)
          fail(`Runner command ${cmd} timed out after ${commandLimitMs}ms`)
        }, commandLimitMs)
        waiting.set(id, (reply) => {
          waiting.delete(id)
          clearTimeout(timer)
          // Both sides are of one version.
          if (reply.ok) resolve(reply.result as ReturnType<RunnerCommands[typeof cmd]>)
          else fail(reply.error || 'Runner RPC failed')
        })
        sendMessage(commands.socket, { type: 'invoke', id, cmd, args })
      })
    },
  }
}

function openSocket(
  path: string,
  bearerToken: string,
  onMessage: (message: RunnerMessage, socket: Socket) => void,
): { readonly socket: Socket; readonly isKnown: Promise<void> } {
  const socket = connect(path)
  const { promise, reject, resolve } = Promise.withResolvers<void>()
  const fail = (reason: string, cause?: unknown) => reject(new DetachedRunnerClientError(reason, { cause }))
  const timer = setTimeout(() => fail(`Timed out authenticating runner socket ${path}`), authenticationLimitMs)
  socket.on('connect', () => sendMessage(socket, { type: 'auth', bearerToken }))
  // The first reason wins, since later rejections of a settled promise do nothing. The listener
  // must stay after authentication as well: a socket error without one would be thrown.
  socket.on('error', (error) => fail(error.message, error))
  socket.on('close', () => fail('Runner socket closed'))
  let isKnown = false
  readLines(socket, (line) => {
    const message = parseMessage(line)
    if (!message) return
    if (isKnown) return onMessage(message, socket)
    // The first message that can be parsed decides; later ones go to `onMessage` only if it was
    // `auth_ok`.
    isKnown = message.type === 'auth_ok'
    if (isKnown) resolve()
    else fail('Runner socket rejected bearer token')
  })
  return { socket, isKnown: promise.finally(() => clearTimeout(timer)) }
}
