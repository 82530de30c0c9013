import { isTailnetIpv4, isTailnetIpv6 } from './endpoint-class.ts'
import { parseTailscaleStatus, runTailscaleStatusJson, type TailscaleStatus } from './tailscale-status.ts'

/** How old an answer of the tailnet's own program may be. */
const freshMs = 10_000

/**
 * The gate for plain connections to computers of the tailnet. In another network their addresses belong to somebody else, as in
 * a hotel whose provider uses them too. Who has one at the moment, only the tailnet's own program knows.
 */
export class OwnComputers {
  readonly #ask: () => Promise<string | null>
  readonly #typed = new Set<string>()
  #status = Promise.resolve(parseTailscaleStatus(''))
  #askedAtMs = 0

  constructor(ask = runTailscaleStatusJson) {
    this.#ask = ask
  }

  /** What the program says at this moment, as JSON. */
  async look(): Promise<string | null> {
    const answer = this.#ask()
    this.#askedAtMs = Date.now()
    this.#status = answer.then((status) => parseTailscaleStatus(status ?? ''))
    return answer
  }

  /** The person has entered this address, so the computer may also be one that somebody shares with them. */
  noteTyped(address: string): void {
    const host = tailnetHostOf(address)
    if (host) this.#typed.add(host)
  }

  /** Fails, with the reason, for an address of the tailnet behind which a stranger may be. */
  async admit(address: string): Promise<void> {
    const host = tailnetHostOf(address)
    if (!host) return
    const isOwn = async () => isOwnComputer(host, await this.#status, this.#typed.has(host))
    if (Date.now() - this.#askedAtMs < freshMs && (await isOwn())) return
    await this.look()
    if (await isOwn()) return
    const { isRunning } = await this.#status
    throw new Error(
      isRunning
        ? `Nothing was sent to ${host}: Tailscale knows no computer of yours that is online there.`
        : `Nothing was sent to ${host}: Tailscale isn't running here, and without it that address may be anybody's.`,
    )
  }
}

/** A computer that is online, and of the same owner unless the person typed its address. */
export const isOwnComputer = (host: string, { online, peers }: TailscaleStatus, isTyped: boolean): boolean =>
  isTyped ? online.includes(host) : peers.some(({ ipv4, ipv6 }) => host === ipv4 || host === ipv6)

/** Nothing for an `https` address, where a certificate proves who answers, and for places outside the tailnet. */
export function tailnetHostOf(address: string): string | undefined {
  const url = URL.parse(address)
  const host = url?.protocol === 'http:' ? url.hostname.replace(/^\[|\]$/g, '') : ''
  return isTailnetIpv4(host) || isTailnetIpv6(host) ? host : undefined
}
