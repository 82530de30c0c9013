import { personal, untilLeft } from '../../base/person.ts'
import type { CloudClaim, ConnectionEvents } from './cloud-claims.ts'
import type { CloudGpuSummary } from './hosts.ts'
import type { InferenceRoute } from './route.ts'

/** A connection that is made without a conversation serves all of them. */
const everyConversation = ''

interface Connection extends CloudClaim {
  readonly connectedAtMs: number
}

/** The rented GPUs that are connected, by conversation. */
export class CloudConnections {
  readonly #connections = personal(
    () => new Map<string, Connection>(),
    () => this.disconnect(everyConversation),
  )
  readonly #onChange: (route: InferenceRoute | null) => void

  /** `onChange` hears where requests go now; null is this computer. */
  constructor(onChange: (route: InferenceRoute | null) => void) {
    this.#onChange = onChange
  }

  /** The connection before it ends first. One that somebody has stopped meanwhile is given back. */
  async connect(
    conversationId: string,
    take: (events: ConnectionEvents) => Promise<CloudClaim>,
    signal?: AbortSignal,
  ): Promise<CloudGpuSummary> {
    const left = untilLeft()
    this.disconnect(conversationId)
    let connection: Connection | undefined
    const isCurrent = () => connection !== undefined && this.#connections().get(conversationId) === connection
    const claim = await take({
      onClose: () => {
        if (!isCurrent()) return
        this.#connections().delete(conversationId)
        this.#onChange(null)
      },
      onUpgrade: () => isCurrent() && this.#onChange(claim.route),
    })
    const stopped = [signal, left].find((each) => each?.aborted)
    if (stopped) claim.close()
    stopped?.throwIfAborted()
    this.disconnect(conversationId) // another one may have been made meanwhile
    connection = { ...claim, connectedAtMs: Date.now() }
    this.#connections().set(conversationId, connection)
    this.#onChange(claim.route)
    return summarize(connection)
  }

  /** Also ends the one that all conversations use; without a conversation, every one. Tells whether there was one. */
  disconnect(conversationId: string): boolean {
    const scopes = conversationId ? [conversationId, everyConversation] : [...this.#connections().keys()]
    const ended = scopes.flatMap((scope) => this.#connections().get(scope) ?? [])
    for (const scope of scopes) this.#connections().delete(scope)
    for (const connection of ended) connection.close()
    if (ended.length > 0) this.#onChange(null)
    return ended.length > 0
  }

  routeOf(conversationId: string): InferenceRoute | undefined {
    return this.#find(conversationId)?.route
  }

  describe(conversationId: string): CloudGpuSummary | null {
    const connection = this.#find(conversationId)
    return connection ? summarize(connection) : null
  }

  #find(conversationId: string): Connection | undefined {
    const connections = [this.#connections().get(conversationId), this.#connections().get(everyConversation)]
    return connections.find((connection) => connection && connection.transport?.isOpen() !== false)
  }
}

function summarize({ connectedAtMs, route, transport }: Connection): CloudGpuSummary {
  const { attestationKind, backend, gpuName, hostId, hostLabel, zdr } = route
  const host = { hostId, hostLabel, backend, zdr, attestationKind, connectedAtMs, ...(gpuName && { gpuName }) }
  if (!transport) return { kind: 'cloud_https_pinned', ...host, transportPath: 'https_pinned' }
  const { path: transportPath, rttMs } = transport.getP2pStatus()
  const { kexMode, relayOrigin } = transport
  return {
    kind: 'cloud_e2ee_tunnel',
    ...host,
    transportPath,
    relayOrigin,
    kexMode,
    ...(rttMs !== undefined && { directUdpRttMs: rttMs }),
  }
}
