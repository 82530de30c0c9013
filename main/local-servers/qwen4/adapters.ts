import path from 'node:path'
import type { AdapterScorecardSummary } from '#shared/contracts/adapter-scorecard.ts'
import type { JsonRecord } from '#shared/json/fields.ts'

/** A file that changes a model's behaviour, and how strongly; 0 switches it off. */
export interface LoraAdapter {
  readonly path: string
  readonly scale?: number
  readonly id?: number
}

/** One adapter, several, or none. */
export type LoraSelection = string | LoraAdapter | readonly LoraAdapter[] | null

export interface ActiveAdapter {
  readonly path: string
  /** Only of one that was admitted. */
  readonly scorecard: AdapterScorecardSummary | null
}

export interface LoraOptions {
  /** Starts the server if need be. Without it a later start takes the adapter. */
  readonly ensureRunning?: boolean
  /** Starts the server anew when it can't change adapters while it runs. */
  readonly fallbackRestart?: boolean
  readonly timeoutMs?: number
}

/** What came of a change. The adapter and its scorecard are those that the model has now. */
export interface LoraUpdateResult {
  readonly ok: boolean
  readonly activeLoraPath: string | null
  /** 0 without an adapter. */
  readonly scale: number
  readonly scorecard: AdapterScorecardSummary | null
  /** The server was started anew for it. */
  readonly restarted: boolean
  readonly error: string | null
  /** What the server has answered, when it was asked. */
  readonly raw?: JsonRecord
}

/** What a server is to load, and the adapter that counts as the active one. */
export interface WantedAdapters {
  readonly adapters: readonly Required<LoraAdapter>[]
  readonly loraPath: string | null
  readonly scale: number
}

export function parseLoraAdapterList(selection: LoraSelection): WantedAdapters {
  const adapters = [selection ?? []]
    .flat()
    .map((adapter): LoraAdapter => (typeof adapter === 'string' ? { path: adapter } : adapter))
    .filter((adapter) => adapter.path.trim())
    .map(({ path, scale = 1, id }, index) => ({ id: id ?? index, path: path.trim(), scale }))
  const active = adapters.find(({ scale }) => scale > 0)
  return { adapters, loraPath: active?.path ?? null, scale: active?.scale ?? 0 }
}

/** Servers have one of two ways to change adapters while they run, or none: then the status is 404, 405 or 501. */
export async function postAdapters(root: string, wanted: WantedAdapters, timeoutMs: number): Promise<Response> {
  const post = (route: string, body: unknown) =>
    fetch(root + route, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(timeoutMs),
    })
  const { adapters, loraPath, scale } = wanted
  const response = await post('/lora-adapters', adapters)
  if (![404, 405].includes(response.status)) return response
  return post('/v1/lora', {
    action: loraPath ? 'load' : 'unload',
    ...(loraPath && { id: path.basename(loraPath) }),
    lora_path: loraPath,
    path: loraPath,
    scale,
    adapters,
  })
}
