import { connect, type Socket } from 'node:net'
import { type JsonRecord, parseRecord } from '#shared/json/fields.ts'

export interface Greeting {
  readonly host: string
  readonly port: number
  /** Is said first. */
  readonly hello: JsonRecord
  /** For connection and answer together. */
  readonly limitMs: number
  /** What has happened when there is no answer in time, or the other side hangs up. */
  readonly tooLate: string
  readonly hungUp: string
  /** Gets every line after the answer. */
  readonly onLine?: (line: string) => void
}

/** Connects to a service that speaks in lines of JSON, and gives its first answer. Without one the socket is destroyed. */
export async function greet(greeting: Greeting): Promise<{ readonly socket: Socket; readonly answer: JsonRecord }> {
  const { hello, host, hungUp, limitMs, onLine, port, tooLate } = greeting
  const { promise, reject, resolve } = Promise.withResolvers<string>()
  const socket = connect({ host, port })
  socket.on('error', reject)
  socket.once('close', () => reject(new Error(hungUp)))
  const timer = setTimeout(() => reject(new Error(tooLate)), limitMs)
  let listener = (line: string) => {
    listener = onLine ?? (() => {})
    resolve(line)
  }
  onLines(socket, (line) => listener(line))
  sendLine(socket, hello)
  try {
    const line = await promise
    const answer = parseRecord(line)
    if (!answer) throw new Error(`${host} gave an answer that can't be read.`)
    return { socket, answer }
  } catch (error) {
    socket.destroy()
    throw error
  } finally {
    clearTimeout(timer)
  }
}

/** Before the connection stands, the line waits in the socket. */
export const sendLine = (socket: Socket, message: JsonRecord): boolean => socket.write(`${JSON.stringify(message)}\n`)

/** Only a line feed ends a line: texts of files may hold all that others take for one. */
function onLines(socket: Socket, listen: (line: string) => void): void {
  let begun = ''
  socket.setEncoding('utf8')
  socket.on('data', (text: string) => {
    begun += text
    if (!text.includes('\n')) return
    const lines = begun.split('\n')
    begun = lines.pop() ?? ''
    for (const line of lines) if (line.trim()) listen(line.trim())
  })
}
