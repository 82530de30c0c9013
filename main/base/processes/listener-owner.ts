import { readFile } from 'node:fs/promises'
import { runProgramForText } from './program-text.ts'

/**
 * Whether the program that listens at a port of this computer belongs to the person who runs us. Any user of the computer
 * can take a port that is known, and would be told every prompt.
 */
export async function isOwnListener(port: number): Promise<boolean> {
  const uid = process.getuid?.()
  // Without a way to ask, only a server that the person has named is taken.
  if (uid === undefined) return false
  if (process.platform !== 'linux') {
    const found = await runProgramForText('lsof', ['-nP', `-iTCP:${port}`, '-sTCP:LISTEN', '-Fu'])
    return found.split('\n').some((line) => line === `u${uid}`)
  }
  const tables = await Promise.all(['tcp', 'tcp6'].map((name) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '')))
  const owners = tables.flatMap((table) => listenersIn(table, port))
  return owners.length > 0 && owners.every((owner) => owner === uid)
}

const listening = '0A'

/** The owners of the sockets that listen at a port, as the system's table has them. */
export function listenersIn(table: string, port: number): number[] {
  const place = `:${port.toString(16).toUpperCase().padStart(4, '0')}`
  return table
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .filter(([, local = '', , state]) => local.endsWith(place) && state === listening)
    .map((columns) => Number(columns[7]))
}
