import { Data } from 'effect'
import type { InferenceRoute } from '../routing/route.ts'

/** Why a tunnel can't be opened, or why a request in it fails. */
export class RemoteTunnelTransportError extends Data.TaggedError('RemoteTunnelTransportError')<{
  readonly message: string
  readonly cause?: unknown
}> {}

/** The encrypted way to a rented GPU, through a relay that can't read what it carries. Open from its making until it closes. */
export interface RemoteTunnelTransport {
  /** Of the relay that the invite names. */
  readonly relayOrigin: string
  /** The host's address. It leads nowhere but through `fetchImpl`. */
  readonly virtualOrigin: string
  readonly kexMode: TunnelKexMode
  readonly fetchImpl: typeof fetch
  isOpen(): boolean
  /** What the host last told of itself, as far as it was proved. */
  getTelemetry(): CloudGpuTelemetry
  getP2pStatus(): TunnelP2pStatus
  /** Looks for a way without the relay. Never fails. */
  attemptP2pDirectUdpUpgrade(options?: { readonly timeoutMs?: number }): Promise<TunnelP2pStatus>
  /** Ends the request that carries this id in its `x-vx-request-id`. False when there is none. */
  cancelByRequestId(requestId: string): boolean
  /** An address on this computer that carries requests through the tunnel. Always the same one. */
  ensureLoopbackBridge(): Promise<LoopbackBridge>
  close(): void
}

/** Takes a single-use invite. Fails with a sentence that doesn't hold it. */
export type ConnectTunnel = (invite: string, options: TunnelConnectOptions) => Promise<RemoteTunnelTransport>

export interface TunnelConnectOptions {
  /** The id by which hosts know this computer: 64 hex digits. */
  readonly devicePubkeyHex: string
  /** Only of the connecting. */
  readonly signal?: AbortSignal
  /** False also takes an invite without a post-quantum key, unless it says itself that it needs one. */
  readonly requirePqc?: boolean
  /** Refuses a host that can't prove what it runs. */
  readonly requireHardwareAttestation?: boolean
  /** Called once, also after `close`. */
  readonly onClose?: () => void
}

export type TunnelKexMode = 'x25519_v1' | 'hybrid_x25519_mlkem768_v2'

export interface TunnelP2pStatus {
  readonly path: 'relay' | 'direct_udp'
  /** Of the direct path, when it was measured. */
  readonly rttMs?: number
}

/** Requests have to bring the token in the header of that name. */
export interface LoopbackBridge {
  readonly baseUrl: string
  readonly authHeaderName: string
  readonly authToken: string
}

export interface CloudGpuTelemetry extends Pick<InferenceRoute, 'hostId' | 'backend' | 'gpuName'> {
  readonly label: string
  readonly contextTokens?: number
  readonly visionReady?: boolean
  readonly mtpReady?: boolean
  readonly zdr: boolean
  /** What the host has proved, not what it says. */
  readonly attestationKind: NonNullable<InferenceRoute['attestationKind']>
}
