import { createInterface } from 'node:readline'

/** What a line of input asks for, by its first word. The rest of the line is the argument. */
export type Orders = Readonly<Record<string, (argument: string) => unknown>>

const PARENT_MS = 1000

/**
 * Aborted when the helper has to end: when it is told to, when its input has closed, and when the program that started it
 * has gone. Left alone it would write on into the part file of the next one.
 */
export function endOfWork(hasInput: boolean, orders: Orders): AbortSignal {
  const end = new AbortController()
  const stop = () => end.abort(new Error('The helper was told to end.'))
  process.once('SIGTERM', stop)
  process.once('SIGINT', stop)
  // Whoever reads the output has gone.
  process.stdout.on('error', stop)
  // The launcher has seen it first: it may go while this process is still starting.
  const parent = Number(process.env.VANTREL_SWARM_PARENT) || process.ppid
  setInterval(() => process.ppid !== parent && stop(), PARENT_MS).unref()
  if (!hasInput) return end.signal

  const lines = createInterface({ input: process.stdin })
  lines.on('close', stop)
  lines.on('line', (line) => {
    const [, word = '', argument = ''] = /^(\S*) ?(.*)$/.exec(line.trimEnd()) ?? []
    if (word === 'QUIT') return stop()
    void follow(orders[word], word, argument)
  })
  return end.signal
}

/** An order that can't be followed is told, and the work goes on. */
async function follow(order: Orders[string] | undefined, word: string, argument: string) {
  try {
    if (!order) throw new Error(`"${word}" is no order.`)
    await order(argument)
  } catch (error) {
    console.error((error as Error).message)
  }
}
