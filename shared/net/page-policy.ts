import { LIVE_VOICE_ORIGIN } from '../contracts/voice.ts'
import { APP_ORIGIN } from '../ipc/trusted-origin.ts'
import { CLOUD_ORIGIN, REALTIME_ORIGIN, STAGING_ORIGIN } from './cloud-origins.ts'

/** A deployment that the cloud names in a token. */
const realtimeDeployments = 'https://*.convex.cloud'
const profilePictures = 'https://avatars.githubusercontent.com'

/** Servers on this machine: models, and what the person develops. */
const localServers = ['http://127.0.0.1:*', 'ws://127.0.0.1:*', 'http://localhost:*', 'ws://localhost:*']

/**
 * What the program's own pages may load and speak to. It's the last line of defence against a script in a reply.
 * `moreServers` are further origins to speak to.
 */
export function pageSecurityPolicy(moreServers: readonly string[] = []): string {
  const servers = [
    CLOUD_ORIGIN,
    STAGING_ORIGIN,
    REALTIME_ORIGIN,
    realtimeDeployments,
    LIVE_VOICE_ORIGIN,
    ...moreServers,
  ]
  const connections = ["'self'", APP_ORIGIN, ...servers.flatMap(withWebSocket), ...localServers]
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
  ].join('; ')
}

/** The building game joins servers on the person's network, at whatever address they type. No other page may. */
export const serversOfPage = (pathname: string): readonly string[] =>
  /^\/worldwright(\/(index\.html)?)?$/.test(pathname) ? ['http:'] : []

const withWebSocket = (origin: string) => [origin, origin.replace(/^http/, 'ws')]
