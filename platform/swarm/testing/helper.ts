import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'

export const LAUNCHER = fileURLToPath(new URL('../../../resources/quorlix/vantrel-swarm', import.meta.url))
/** Asks nobody outside this computer. */
export const ALONE = fileURLToPath(new URL('vantrel-swarm-alone', import.meta.url))

// biome-ignore lint/suspicious/noExplicitAny: a record of the helper, looked at field by field
type Record = any

/** The helper as its callers run it. */
export function startHelper(args: readonly string[], env: NodeJS.ProcessEnv = {}, launcher = ALONE) {
  const helper = spawn(launcher, args, { env: { ...process.env, ...env }, stdio: 'pipe' })
  const records: Record[] = []
  const errors = text(helper.stderr)
  const waiting = new Set<() => void>()
  createInterface(helper.stdout).on('line', (line) => {
    records.push(JSON.parse(line))
    for (const look of waiting) look()
  })
  const ended = once(helper, 'close').then(async ([code]) => ({ code, records, error: (await errors).trim() }))
  return {
    pid: helper.pid!,
    records,
    say: (line: string) => helper.stdin.write(`${line}\n`),
    /** The first record, also of those that are there already, that is like this. */
    record: (isMeant: (record: Record) => boolean, from = 0): Promise<Record> =>
      new Promise((resolve, reject) => {
        const look = () => {
          const found = records.slice(from).find(isMeant)
          if (!found) return
          waiting.delete(look)
          resolve(found)
        }
        waiting.add(look)
        look()
        void ended.then(({ error }) => reject(new Error(`The helper has ended: ${error}`)))
      }),
    ended,
    quit: () => {
      helper.stdin.end('QUIT\n')
      return ended
    },
  }
}
