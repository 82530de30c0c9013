import { Effect } from 'effect'
import { worldwrightHttpBoundary } from '../net/http.ts'
import { buildUtilityBotGlb } from './box-models.ts'
import { loadGlbMesh } from './read-glb.ts'

const TIMEOUT_MS = 3500

/** The utility bot of the game's server, else the built-in one. Fails when a model arrives that can't be read. */
export const loadBot = Effect.fnUntraced(function* (path: string) {
  const sent = yield* Effect.promise(() => fetchModel(path).catch(() => undefined))
  return yield* loadGlbMesh(sent ?? buildUtilityBotGlb(), path)
})

async function fetchModel(path: string): Promise<Uint8Array | undefined> {
  const url = /^(https?:\/)?\//i.test(path) ? path : `/${path}`
  const response = await worldwrightHttpBoundary.fetch(url, { timeoutMs: TIMEOUT_MS, retries: 0 })
  return response.ok ? new Uint8Array(await response.arrayBuffer()) : undefined
}
