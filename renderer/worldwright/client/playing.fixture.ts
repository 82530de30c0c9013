import { vi } from 'vitest'
import { WorldwrightClientController } from './controller.ts'

/** What tests use of the game server, which runs on Node, whose types pages don't have. */
export interface GameServer {
  readonly url: string
  // biome-ignore lint/suspicious/noExplicitAny: a test looks at whatever was sent
  readonly requests: readonly { readonly route: string; readonly body: any }[]
  readonly greetings: readonly { readonly type: string; readonly worldId: string; readonly seatTicket?: string }[]
  act(worldId: string, command: object): void
  kick(worldId: string, actorId: string, reason: string): void
  stop(): Promise<void>
  start(): Promise<unknown>
  close(): Promise<void>
}

export async function startServer(): Promise<GameServer> {
  const peer = await vi.importActual<{ startGameServer(): Promise<GameServer> }>('#test/peers/game-server.ts')
  return peer.startGameServer()
}

/** A browser that keeps what is written, and its page at an address. Whatever is loaded next belongs to it. */
export function openPage(address: string, kept: Record<string, string> = {}): Record<string, string> {
  const storage = Object.create({
    getItem: (key: string) => kept[key] ?? null,
    setItem: (key: string, text: string) => {
      kept[key] = text
      storage[key] = text
    },
    removeItem: (key: string) => {
      delete kept[key]
      delete storage[key]
    },
  })
  vi.stubGlobal('localStorage', Object.assign(storage, kept))
  vi.stubGlobal('location', new URL(address))
  vi.stubGlobal('document', { title: '' })
  vi.stubGlobal('history', { replaceState: () => vi.stubGlobal('location', new URL('/', address)) })
  return kept
}

const silence = { startAmbientLoop() {}, stopAmbientLoop() {}, setStreamerSafeMode() {} }
const noPicture = { backend: 'canvas2d', botGlbLoaded: false, botTriangles: 0, drawCalls: 0, triangles: 0 } as const

/** Somebody plays at the page that was opened last. Their sounds and notices are kept. */
export async function startPlaying() {
  const cues: string[] = []
  const notices: string[] = []
  const sound = { ...silence, play: ({ cue }: { cue: string }) => ({ played: cues.push(cue) > 0 }) }
  const game = new WorldwrightClientController(sound)
  await game.init(noPicture)
  game.subscribe(({ toast }) => {
    if (toast && toast.text !== notices.at(-1)) notices.push(toast.text)
  })
  const me = () => game.state.world.players.get(game.state.identity.actorId)
  return { game, cues, notices, me }
}
