/*
 * Fetches the properties of a running server and brings them into one shape.
 * `fetchQwen4ServerProps` returns the bare JSON object, and `readServerProps` makes the typed
 * properties of it, with `KnownOfServer` for the gaps. Reading needs no network, so it works on
 * any record that was obtained before. The original answer stays available as `raw`.
 */
import { booleanOf, type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'

/** What is known of a running server without asking it, for what it doesn't tell. */
export interface KnownOfServer {
  readonly engine: string | null
  /** As it told at its start. */
  readonly ctx: number | null
  /** As it was started with. */
  readonly contextTokens: number
  readonly visionReady: boolean
  readonly mtpActive: boolean
  readonly loraPath: string | null
  /** What requests have to call the model, where that matters. */
  readonly modelName?: string
}

export interface Qwen4ServerProps {
  readonly ok: boolean
  readonly modelPath: string | null
  readonly modelAlias: string | null
  readonly backend: string | null
  readonly contextTokens: number | null
  /**
   * At least 1: a missing count, a zero or a negative number all end there.
   */
  readonly totalSlots: number
  readonly chatTemplate: string | null
  readonly chatTemplateSource: string | null
  /** The template can tell the model of tools. */
  readonly chatTemplateToolUse: boolean
  readonly modalities: { readonly vision: boolean; readonly audio: boolean }
  readonly mtpReady: boolean
  readonly activeLora: string | null
  /**
   * Also holds adapters without effect, such as those with scale 0; `activeLora` names the one
   * that counts.
   */
  readonly loraAdapters: readonly LoadedAdapter[]
  readonly raw: JsonRecord
}

interface LoadedAdapter {
  readonly path: string
  readonly id?: number | string
  readonly scale?: number
  readonly active?: boolean
}

/** Asks a server for its properties. Fails when it doesn't answer or has none. */
export async function fetchQwen4ServerProps(root: string, timeoutMs = 5000): Promise<JsonRecord> {
  const get = (path: string) => fetch(root + path, { signal: AbortSignal.timeout(timeoutMs) })
  let response = await get('/props')
  // Only a 404 leads to the second path. Other error statuses are thrown below, and the second
  // request has a time limit of its own.
  if (response.status === 404) response = await get('/v1/props')
  if (!response.ok) throw new Error(`quorlix-qwen4-serve /props returned HTTP ${response.status}`)
  const props = recordOf(await response.json())
  if (!props) throw new Error('quorlix-qwen4-serve /props returned non-object JSON')
  return props
}

/** Servers call the same things by different names. */
export function readServerProps(raw: JsonRecord, known: KnownOfServer): Qwen4ServerProps {
  const modalities = recordOf(raw.modalities)
  const chatTemplate = textOf(raw.chat_template) ?? textOf(raw.chatTemplate) ?? null
  // Entries for which `readAdapter` returns undefined don't get into the list.
  const loraAdapters = listOf(raw.lora_adapters ?? raw.loraAdapters ?? raw.lora, readAdapter)
  // A missing scale counts as 1 and a missing `active` as true, so an entry with nothing but a
  // path is taken as loaded.
  const loaded = loraAdapters.find(({ active, scale = 1 }) => active !== false && scale > 0)
  // `activeLora` prefers a path told outright, then the first loaded adapter of the list, and last
  // the one the server was started with. Blank texts must not stop this search, hence
  // `trimmedTextOf`.
  return {
    ok: raw.ok !== false,
    modelPath: textOf(raw.model_path) ?? textOf(raw.modelPath) ?? textOf(raw.model) ?? null,
    modelAlias: textOf(raw.model_alias) ?? textOf(raw.modelAlias) ?? null,
    backend: textOf(raw.backend) ?? textOf(raw.engine) ?? known.engine,
    contextTokens: readContextTokens(raw, known.ctx),
    totalSlots: Math.max(1, Math.round(numberOf(raw.total_slots) ?? 1)),
    chatTemplate,
    chatTemplateSource:
      textOf(raw.chat_template_source) ?? textOf(raw.chat_template_override) ?? textOf(raw.chatTemplateSource) ?? null,
    chatTemplateToolUse:
      booleanOf(raw.chat_template_tool_use) ??
      booleanOf(raw.supports_tools) ??
      booleanOf(raw.chatTemplateToolUse) ??
      /tool_call|tools/i.test(chatTemplate ?? ''),
    modalities: {
      vision: booleanOf(modalities?.vision) ?? booleanOf(raw.vision_ready) ?? known.visionReady,
      audio: modalities?.audio === true,
    },
    mtpReady: booleanOf(raw.mtp_ready) ?? booleanOf(raw.mtpReady) ?? known.mtpActive,
    activeLora:
      trimmedTextOf(raw.active_lora) ??
      trimmedTextOf(raw.active_lora_path) ??
      trimmedTextOf(raw.activeLora) ??
      trimmedTextOf(raw.lora_path) ??
      loaded?.path ??
      known.loraPath,
    loraAdapters,
    raw,
  }
}

/** The first that is told decides, also when it makes no sense. */
export function readContextTokens(raw: JsonRecord, known: number | null): number | null {
  const generation = recordOf(raw.default_generation_settings)
  // `known` is the last link of the same chain, so it is used only if all the names are absent or
  // null. A told 0 becomes null and doesn't fall back to it.
  const told = numberOf(raw.context_tokens ?? raw.max_ctx ?? raw.ctx ?? raw.n_ctx ?? generation?.n_ctx ?? known)
  return told && told > 0 ? Math.round(told) : null
}

function readAdapter(entry: unknown): LoadedAdapter | undefined {
  const adapter = recordOf(entry)
  const path = trimmedTextOf(adapter?.path)
  // An adapter without a path can't be named to anyone, so it is dropped whatever else it tells.
  if (!adapter || !path) return
  return {
    path,
    id: numberOf(adapter.id) ?? textOf(adapter.id),
    scale: numberOf(adapter.scale),
    active: booleanOf(adapter.active),
  }
}
