import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'

/** Another program that speaks BitTorrent: Debian's `python3-libtorrent`, which belongs to the system's own Python. */
type Order =
  | { do: 'share'; path: string; edition: 'v1' | 'v2' | 'hybrid'; pieceBytes: number; trackers: readonly string[] }
  | { do: 'fetch'; magnet: string; folder: string; port: number }

const SCRIPT = fileURLToPath(new URL('other-peer.py', import.meta.url))

/** Shares a file or a folder, of which it makes a torrent. */
export const shareWithOther = (order: Omit<Extract<Order, { do: 'share' }>, 'do'>) =>
  run<{ port: number; magnet: string; torrent: string }>({ do: 'share', ...order })

/** Resolves when it has fetched everything from the peer at this port. */
export const fetchWithOther = (order: Omit<Extract<Order, { do: 'fetch' }>, 'do'>) =>
  run<{ name: string }>({ do: 'fetch', ...order })

async function run<Facts>(order: Order): Promise<Facts & { close(): Promise<void> }> {
  const program = spawn('/usr/bin/python3', [SCRIPT, JSON.stringify(order)], { stdio: ['pipe', 'pipe', 'inherit'] })
  const exit = once(program, 'exit')
  for await (const line of createInterface(program.stdout)) {
    const close = async () => {
      program.stdin.end()
      await exit
    }
    return { ...JSON.parse(line), close }
  }
  throw new Error('The other peer has ended without an answer.')
}
