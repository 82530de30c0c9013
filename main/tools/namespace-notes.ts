/** What a model reads of the tools that it finds through `get_dynamic_tools`. */

export const rsiNote =
  'Built-in Vantrel RSI (`/rsi`) recursive self-improvement tools: synthesize sealed Dev/Confirm/Vault benchmarks (`T1-T6`) and run Day-Zero calibration (`rsi_onboard`), start/pause/resume autonomous hillclimbing shifts (`rsi_start`, `rsi_run_shift`, `rsi_pause`, `rsi_resume`), inspect Baseline -> Champion status (`rsi_status`), and configure monthly Cloud USD Credit caps (`rsi_set_cap`).'

/** What the tools of a namespace are for, when whoever connected it doesn't say so. */
export const noteOfNamespace = (namespace: string) =>
  notes.get(namespace) ?? `Connected MCP / plugin tool namespace \`${namespace}\`.`

/** Whether tools of the program itself have it, behind which those of a connected server would disappear. */
export const isOwnNamespace = (namespace: string): boolean => notes.has(namespace)

/**
 * An entry does two things: it supplies the note and it marks the name as taken by the program,
 * since `isOwnNamespace` looks in the same map. Adding one therefore also changes how a connected
 * server with that name is judged. Lookups are exact, so `MCP` doesn't match `mcp` and gets the
 * general sentence. The functions above may refer to this constant because they read it when
 * called, which must not happen before the module has loaded this far.
 */
const notes: ReadonlyMap<string, string> = new Map([
  [
    'vantrel',
    'Built-in Vantrel secondary tools: verified memory CRUD (`memory_*`), subagents, skills, web search/fetch, and session search.',
  ],
  [
    'swarm',
    'Built-in Vantrel BitTorrent / Driftmark model swarm & seeding tools: inspect local seeds/peers/trackers (`swarm_status`, `swarm_inspect_torrent`), search Driftmark catalog, download models, pause/resume/remove seeds (`swarm_control`), configure seeding, publish torrents, and view global pyramid.',
  ],
  ['rsi', rsiNote],
  ['automation', 'Scheduled recurring or one-shot background automations and reminders.'],
  ['mcp', 'MCP server inspection, authentication, and resource utilities.'],
  ['lsp', 'Language Server Protocol symbol navigation and workspace diagnostics.'],
  ['artifact', 'Session artifact creation and inspection utilities.'],
  [
    'external_agents',
    'Sovereign external coding agent delegates (Google Antigravity ACP and Claude Agent SDK) behind LoopbackProviderProxy and worktree patch verification.',
  ],
])

/**
 * The limits are written out as words and not taken from constants, so a change to the time limit
 * or the spilling size has to be repeated here by hand. The threshold of 8 calls stands in
 * `batchHint` too, and the two should agree.
 */
export const batchToolDescription =
  "Programmatic multi-tool batch runner for JavaScript and TypeScript programs in the engine's code-mode sandbox, with a hard timeout of at most 120 s and disk spilling beyond 12K characters. Use it ONLY for fanning out, paginating or joining results across >= 8 structured MCP or read-only tool calls, where sequential model turns would copy intermediate ids and JSON back and forth. NEVER use it for ordinary coding steps of 1 to 5 read, glob, grep or edit calls (issue those as parallel native calls) or for OS shell commands (use the shell tool)."

/**
 * `<namespace>` and `<tool>` are meant literally, as places for the model to fill in; nothing
 * replaces them here. The warning about `JSON.parse` has a reason: given an object, it first turns
 * it into the text `[object Object]` and then throws.
 */
export const batchHint =
  'For >= 8 structured MCP calls (cursor pagination, multi-ID fan-out, or cross-namespace joins), prefer a single batch call `call_dynamic_tool({ namespace: "vantrel", toolName: "execute_batch", arguments: { code } })` (plain JS, no fences): loop over `nextCursor` pages and run `await Promise.all(...)` over `tools.<namespace>.<tool>(args)` (structured JSON tools return already-parsed JS objects directly — do NOT call `JSON.parse`), then `return` a compact summary.'
