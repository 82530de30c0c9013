import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'

const established = '01'

/**
 * Whether the program that has opened a connection belongs to the person who runs this server. Other users of the computer
 * reach it, too. Only Linux tells; elsewhere every caller counts as one's own.
 */
export async function isOwnCaller({ localPort = 0, remotePort = 0 }: Socket): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const tables = await Promise.all(['tcp', 'tcp6'].map((name) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '')))
  const owners = tables.flatMap((table) => callersIn(table, remotePort, localPort))
  return owners.length > 0 && owners.every((owner) => owner === process.getuid?.())
}

/**
 * The users whose connections lead from one port to another, as the system's table has them. Whoever has closed their end
 * already stands there as user 0, and doesn't count.
 */
export function callersIn(table: string, from: number, to: number): number[] {
  const [start, end] = [from, to].map((port) => `:${port.toString(16).toUpperCase().padStart(4, '0')}`)
  return table
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .filter(([, local, remote, state]) => state === established && local?.endsWith(start!) && remote?.endsWith(end!))
    .map((columns) => Number(columns[7]))
}
