/*
 * Sends tool calls into the machine as lines of JSON and pairs the answers with them by id, so
 * that several calls can be open at once and be answered in any order. Paths are mapped to the
 * guest's folder before a call goes out. The map of waiting calls links the asker, the line reader
 * and the end of the stream: whichever settles a call first decides it, and the asker then removes
 * the entry. Once the stream has failed, closed or been disposed of, waiting calls are rejected
 * and new ones refused.
 */
import { randomBytes } from 'node:crypto'
import path from 'node:path'
import type { Duplex } from 'node:stream'
import { slashed } from '#platform/engine/tools/resolve-links.ts'
import { booleanOf, type JsonRecord, numberOf, parseRecord, textOf } from '#shared/json/fields.ts'
import { asError } from '../../base/as-error.ts'
import { readLines } from '../runner/protocol.ts'
import { isInside } from '../workspace/paths.ts'
import { VsockBridgeError } from './errors.ts'

export type GuestTool = 'shell' | 'read' | 'edit' | 'write' | 'glob' | 'grep'

export interface GuestAnswer {
  readonly ok: boolean
  readonly output: string
  readonly error?: string
  readonly exitCode?: number
}

/** Where the copy of the project lies in the machine. */
export const guestRoot = '/workspace'

const usualLimitMs = 60_000
const closedText = 'Cowork vsock guest router is closed.'

/** Calls tools in a virtual machine, by lines of JSON over a socket that its helper leads inside. */
export class CoworkVsockGuestRouter {
  readonly #stream: Duplex
  readonly #workspaceRoot: string
  readonly #limitMs: number
  readonly #waiting = new Map<string, PromiseWithResolvers<GuestAnswer>>()
  #isClosed = false

  constructor(stream: Duplex, workspaceRoot: string, limitMs = usualLimitMs) {
    this.#stream = stream
    this.#workspaceRoot = workspaceRoot
    this.#limitMs = limitMs
    readLines(stream, (line) => this.#hear(line))
    stream.on('error', (error) => this.#end(error))
    stream.on('close', () => this.#end(new Error('Cowork vsock guest stream closed unexpectedly.')))
  }

  async invokeTool(sessionId: string, tool: GuestTool, input: JsonRecord): Promise<GuestAnswer> {
    try {
      return await this.#ask(sessionId, tool, input)
    } catch (error) {
      throw asError(VsockBridgeError, error)
    }
  }

  async #ask(sessionId: string, tool: GuestTool, input: JsonRecord): Promise<GuestAnswer> {
    if (this.#isClosed) throw new Error(closedText)
    // Translating comes first: a path outside the project throws here, before anything is
    // registered or written.
    const request = { type: 'tool.invoke', sessionId, tool, input: this.#translate(tool, input) }
    const id = `vsock_${randomBytes(6).toString('hex')}`
    const answer = Promise.withResolvers<GuestAnswer>()
    this.#waiting.set(id, answer)
    // Ends the waiting on this side only; nothing is sent to the machine. An answer that comes
    // later finds no entry and is dropped.
    const timer = setTimeout(() => {
      answer.reject(new Error(`Cowork vsock tool "${tool}" timed out after ${this.#limitMs} ms.`))
    }, this.#limitMs)
    this.#stream.write(`${JSON.stringify({ id, ...request })}\n`)
    try {
      return await answer.promise
    } finally {
      clearTimeout(timer)
      this.#waiting.delete(id)
    }
  }

  dispose(): void {
    // Before the stream is destroyed, so that waiting calls fail with this reason and not with
    // that of an unexpected close. The `#end` that follows on `close` changes nothing for calls
    // already rejected.
    this.#end(new Error('Cowork vsock guest router disposed.'))
    this.#stream.destroy()
  }

  #translate(tool: GuestTool, input: JsonRecord): JsonRecord {
    const name = tool === 'shell' ? 'workdir' : 'path'
    const given = textOf(input[name])
    if (given !== undefined) return { ...input, [name]: mapPathToGuest(given, this.#workspaceRoot) }
    if (tool === 'shell') return { ...input, cwd: guestRoot }
    // A search without a path covers the whole copy; the other file tools go out unchanged.
    return tool === 'glob' || tool === 'grep' ? { ...input, path: guestRoot } : input
  }

  #hear(line: string): void {
    const message = parseRecord(line)
    if (message?.type !== 'tool.result') return
    this.#waiting.get(textOf(message.id) ?? '')?.resolve({
      ok: booleanOf(message.ok) === true,
      output: textOf(message.output) ?? '',
      error: textOf(message.error),
      exitCode: numberOf(message.exitCode),
    })
  }

  #end(reason: Error): void {
    this.#isClosed = true
    for (const { reject } of this.#waiting.values()) reject(reason)
  }
}

/** Where the machine has what a path means here. Fails for one that isn't in the project. */
export function mapPathToGuest(given: string, workspaceRoot: string): string {
  // A path already in the guest's form is kept if it stays inside once its dots are resolved:
  // `/workspace/src/../a.ts` becomes `/workspace/a.ts`, while `/workspace/../etc` throws.
  if (given === guestRoot || given.startsWith(`${guestRoot}/`)) {
    const resolved = path.posix.resolve(given)
    if (resolved === guestRoot || resolved.startsWith(`${guestRoot}/`)) return resolved
    throw new Error(`Refused: Cowork guest tool path "${given}" escapes guest mount "${guestRoot}".`)
  }
  const file = path.resolve(workspaceRoot, given)
  if (!isInside(workspaceRoot, file)) {
    throw new Error(`Refused: Cowork guest tool path "${given}" escapes mounted workspace "${workspaceRoot}".`)
  }
  // With the root `/home/me/app`, both `src/a.ts` and `/home/me/app/src/a.ts` become
  // `/workspace/src/a.ts`.
  return path.posix.join(guestRoot, slashed(path.relative(workspaceRoot, file)))
}
