import { Schema } from 'effect'
import { askServer } from './net/http.ts'
import { defaultContentPack } from './world/content-pack.ts'
import { ContentPack } from './world/model.ts'

const TIMEOUT_MS = 2500
const decode = Schema.decodeUnknownSync(ContentPack)

/** What the game's server offers to build with, else the usual. */
export async function loadContentPack(): Promise<ContentPack> {
  try {
    const { ok, body } = await askServer('/api/content-pack', { timeoutMs: TIMEOUT_MS })
    return ok ? decode(body?.contentPack) : defaultContentPack
  } catch {
    return defaultContentPack
  }
}
