import { APP_ORIGIN } from '#shared/ipc/trusted-origin.ts'
import { CLOUD_ORIGIN, STAGING_ORIGIN } from '#shared/net/cloud-origins.ts'
import { readRendererEnvConfig } from '../base/env.ts'
import { isProductionPackaged } from '../base/renderer-address.ts'

/** Where conversations are synchronised. A release puts its own address here, as with the cloud's. */
const REALTIME_ORIGIN = 'https://realtime.vantrel.example'
/** A deployment that the cloud names in a token. */
const realtimeDeployments = 'https://*.convex.cloud'
const liveVoice = 'https://generativelanguage.googleapis.com'
const profilePictures = 'https://avatars.githubusercontent.com'

/** Servers on this machine: models, and what the person develops. */
const localServers = ['http://127.0.0.1:*', 'ws://127.0.0.1:*', 'http://localhost:*', 'ws://localhost:*']

/** What the program's own pages may load and speak to. It's the last line of defence against a script in a reply. */
export function buildAppContentSecurityPolicy(): string {
  const { cloudOrigin } = readRendererEnvConfig()
  const servers = [CLOUD_ORIGIN, STAGING_ORIGIN, REALTIME_ORIGIN, realtimeDeployments, liveVoice]
  const connections = [
    "'self'",
    APP_ORIGIN,
    ...servers.flatMap(withWebSocket),
    ...localServers,
    ...(isProductionPackaged() ? [] : expandConnectOrigin(cloudOrigin)),
  ]
  const pictures = [CLOUD_ORIGIN, CLOUD_ORIGIN.replace('://', '://*.'), profilePictures]
  return [
    "default-src 'self'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: ${pictures.join(' ')}`,
    "font-src 'self' data:",
    "media-src 'self' blob: data:",
    "worker-src 'self' blob:",
    `connect-src ${[...new Set(connections)].join(' ')}`,
    "frame-src 'self' blob: data: vx-artifact://preview vx-mcp-app://panel",
    "object-src 'none'",
    "base-uri 'self'",
    "form-action 'self'",
    "frame-ancestors 'none'",
  ].join('; ')
}

/** The origin of an address, for requests and for web sockets; nothing when it has none. */
function expandConnectOrigin(address = ''): string[] {
  const url = URL.parse(address)
  return url && /^https?:$/.test(url.protocol) ? withWebSocket(url.origin) : []
}

const withWebSocket = (origin: string) => [origin, origin.replace(/^http/, 'ws')]
