import { stat } from 'node:fs/promises'
import path from 'node:path'
import { Effect, Schema } from 'effect'
import {
  EngineToolError,
  type EngineToolRegistry,
  type ToolContext,
  type ToolDefinition,
} from '#platform/engine/index.ts'
import { runInThread } from '../../base/thread.ts'
import { isInside, realPathOf } from '../../exec/workspace/paths.ts'
import { mirrorName } from '../../memory/transcripts/conversation-mirror.ts'
import type { MirrorWindow } from '../../memory/transcripts/past-conversations.ts'
import { withSearchIndex } from '../../memory/transcripts/with-search-index.ts'
import type { HarnessPluginContext } from '../context.ts'
import { conversationFolder } from './conversation-folder.ts'
import { toolWork } from './tool-work.ts'

const inThread = runInThread<typeof import('../../memory/transcripts/past-conversations.ts')>(
  new URL('../../memory/transcripts/past-conversations.ts', import.meta.url),
)

const Search = Schema.Struct({
  query: Schema.String.annotate({ description: 'One to three keywords; a conversation must hold all of them.' }),
  scope: Schema.optional(Schema.Literals(['workspace', 'all'])),
  source: Schema.optional(Schema.Literals(['local', 'cloud', 'all'])),
  limit: Schema.optional(Schema.Finite),
})

export function conversationSearchTool(harness: HarnessPluginContext): readonly ToolDefinition[] {
  const { cfg, diag, folders, options } = harness
  if (!cfg.conversationSearch) return []
  return [
    {
      name: 'search_conversations',
      description:
        'Searches earlier conversations, those in this folder or all. Send focused queries of one to three keywords, then `read` (with offset and limit) or `grep` the `.jsonl` transcripts whose paths you get.',
      options: { readOnly: true },
      input: Search,
      execute: Effect.fnUntraced(function* (input: typeof Search.Type, { sessionID }: ToolContext) {
        diag.conversationSearches += 1
        const who = { workspaceRoot: conversationFolder(harness, sessionID), accountId: options.whoIsHere?.() }
        const search = { scope: 'all', ...input, ...who } as const
        const found = yield* toolWork((signal) => inThread('findConversations', [folders.searchDb, search], { signal }))
        return { content: JSON.stringify(found, null, 2) }
      }),
    },
  ]
}

const usualLines = 2000
const mostMatches = 200
/** In bytes. */
const longTranscript = 250_000

/**
 * Transcripts may lie on disk sealed. With `read` and `grep` an agent gets their text all the same; it is opened in memory
 * only.
 */
export function openSealedTranscripts(harness: HarnessPluginContext, registry: EngineToolRegistry): void {
  registry.update('read', (tool) => {
    const { execute } = tool
    tool.execute = Effect.fnUntraced(function* (input: ReadInput, context: ToolContext) {
      const file = yield* placeAmongTranscripts(harness, input.path, context)
      if (!file?.endsWith('.jsonl')) return yield* execute(input, context)
      const opened = yield* harness.engine.permission.openPath(context, 'read', file)
      if ((yield* ofOthers(harness)).has(path.basename(file))) return yield* notFound(input.path)
      const window = { offset: Math.max(1, input.offset ?? 1), limit: Math.max(1, input.limit ?? usualLines) }
      const key = harness.options.transcriptKey?.()
      const { lines, next, total } = yield* toolWork((signal) => readLines(opened, key, window, signal))
      const numbered = lines.map((line, index) => `${window.offset + index}| ${line}`)
      if (next !== undefined) numbered.push(`(More lines follow. Go on with offset ${next}.)`)
      const text = numbered.join('\n') || (total > 0 ? `(There are only ${total} lines.)` : '(Empty.)')
      return { content: text, metadata: { truncated: next !== undefined } }
    })
  })

  registry.update('grep', (tool) => {
    const { execute } = tool
    tool.execute = Effect.fnUntraced(function* (input: GrepInput, context: ToolContext) {
      const place = input.path && (yield* placeAmongTranscripts(harness, input.path, context))
      if (!place) return yield* execute(input, context)
      const opened = yield* harness.engine.permission.openPath(context, 'grep', place)
      const except = yield* ofOthers(harness)
      if (except.has(path.basename(place))) return yield* notFound(input.path ?? place)
      const key = harness.options.transcriptKey?.()
      const found = yield* toolWork(async (signal) => {
        const { rgPath: ripgrep } = await import('@vscode/ripgrep')
        const search = { ...input, place: opened, except, ripgrep, key, limit: mostMatches + 1 }
        return inThread('searchMirrors', [search], { signal })
      })
      if (found.length === 0) return { content: 'No matches found.' }
      const truncated = found.length > mostMatches
      const lines = found.slice(0, mostMatches).map(({ file, line, text }) => `${file}:${line}:${text}`)
      if (truncated) lines.push(`(Only ${mostMatches} of the matches. Narrow the search to see others.)`)
      return { content: lines.join('\n'), metadata: { truncated } }
    })
  })
}

/** Names of the transcripts that belong to other accounts. For an agent they aren't there. */
const ofOthers = ({ folders, options }: HarnessPluginContext) =>
  toolWork(async (): Promise<ReadonlySet<string>> => {
    const ids = withSearchIndex(folders.searchDb, (index) => index.notes.ofOthers(options.whoIsHere?.()))
    return new Set(ids.map((id) => mirrorName(id)))
  })

const notFound = (file: string) => new EngineToolError({ message: `File not found: ${file}` })

/** A thread needs longer to start than a short transcript to be read. */
async function readLines(file: string, key: Uint8Array | undefined, window: MirrorWindow, signal: AbortSignal) {
  const { size } = await stat(file)
  if (size > longTranscript) return inThread('readMirrorLines', [file, key, window], { signal })
  const { readMirrorLines } = await import('../../memory/transcripts/past-conversations.ts')
  return readMirrorLines(file, key, window)
}

interface ReadInput {
  readonly path: string
  readonly offset?: number
  readonly limit?: number
}

interface GrepInput {
  readonly pattern: string
  readonly path?: string
  readonly include?: string
}

/** Where a path really leads, if that is a transcript or a folder of them. */
const placeAmongTranscripts = (
  { folders, host }: HarnessPluginContext,
  named: string,
  { location, sessionID }: ToolContext,
) =>
  Effect.promise(async () => {
    // There it names a file inside.
    if (host.getSessionContainer(sessionID)) return
    const file = await realPathOf(path.resolve(location.directory, named))
    return isInside(await realPathOf(folders.projectsRoot), file) ? file : undefined
  })
