import path from 'node:path'
import { Effect } from 'effect'
import {
  define,
  type EnginePlugin,
  EngineToolError,
  type EngineToolResult,
  type PluginHandle,
  type ToolContext,
} from '#platform/engine/index.ts'
import { type JsonRecord, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { safePathSegment } from '../../base/files/path-segment.ts'
import { isInside } from '../workspace/paths.ts'
import { RemoteHostTailnetRpcClient } from './remote-host-client.ts'

/** The computer where the tools of a session run. */
export interface RemotePlace {
  readonly hostId: string
  readonly hostLabel: string
  /** The folder that relative paths start from. */
  readonly cwd: string
  readonly bundle: { readonly client: object }
}

interface Call {
  readonly engine: PluginHandle
  readonly context: ToolContext
  /** As the tool's own schema has read it. */
  readonly input: JsonRecord
  readonly place: RemotePlace
  readonly client: RemoteHostTailnetRpcClient
}

type Work = (call: Call) => Effect.Effect<EngineToolResult, EngineToolError>

/**
 * Has the tools of a session run on the computer that its conversation is bound to. `placeOf` is asked for every call; null
 * leaves the call here. So does a path in `sessionsRoot`, where this program keeps what was too long for the model.
 */
export const RemoteHostTools = (
  placeOf: (sessionId: string) => RemotePlace | null,
  sessionsRoot: string,
): EnginePlugin =>
  define({
    id: 'vantrel.agent-tavik.remote-host-tool-router',
    effect: (engine) =>
      engine.tool.transform((tools) => {
        for (const [id, work] of Object.entries(works)) {
          tools.update(id, (tool) => {
            const { execute } = tool
            tool.execute = (given: unknown, context) => {
              const place = placeOf(context.sessionID)
              const client = place?.bundle.client
              const input = recordOf(given) ?? {}
              const kept = path.join(sessionsRoot, safePathSegment(context.sessionID, 'session'))
              const isKeptHere = looking.includes(id) && isInside(kept, trimmedTextOf(input.path) ?? '')
              const isHere = !place || !(client instanceof RemoteHostTailnetRpcClient) || isKeptHere
              return isHere ? execute(given, context) : work({ engine, context, input, place, client })
            }
          })
        }
      }),
  })

const looking = ['read', 'grep']
const usualLimitMs = 120_000
const longestLimitMs = 600_000
const usualLines = 2000
const mostEntries = 200

const shell: Work = Effect.fnUntraced(function* (call: Call) {
  const { client, context, engine, input, place } = call
  const { sessionID } = context
  if (input.background === true) {
    return yield* refusal(`Commands on ${place.hostLabel} can't run in the background. Start it with nohup and "&".`)
  }
  const command = trimmedTextOf(input.command)
  if (!command) return yield* refusal('Remote shell tool requires a non-empty command.')
  const cwd = path.posix.resolve(place.cwd, trimmedTextOf(input.workdir) ?? '.')
  yield* engine.permission.assert({
    sessionID,
    action: 'shell',
    resources: [command],
    save: [command],
    message: `On ${place.hostLabel}`,
    metadata: { cwd },
  })
  const given = Math.floor(numberOf(input.timeout) ?? 0)
  const timeoutMs = given > 0 ? Math.min(given, longestLimitMs) : usualLimitMs
  const ended = yield* remotely(() =>
    client.execStreaming(command, { cwd, timeoutMs, signal: context.signal, ...showOutput(context) }),
  )
  const { exitCode, handle, reconnectCount, stderr, stdout, timedOut, truncated } = ended
  const lines = [
    ...(truncated ? ['[the beginning of the output is left out]'] : []),
    ...[stdout, stderr].filter(Boolean).map((text) => text.replace(/\n$/, '')),
    ...(timedOut ? [`[killed at the time limit of ${timeoutMs} ms]`] : []),
    ...(exitCode === 0 ? [] : [`[exit code: ${exitCode}]`]),
  ]
  const facts = { remoteHandle: handle, reconnectCount, exit: exitCode, truncated, ...(timedOut && { timeout: true }) }
  return result(call, lines.join('\n') || '(No output.)', facts)
})

const works: Readonly<Record<string, Work>> = {
  shell,
  bash: shell,

  read: Effect.fnUntraced(function* (call: Call) {
    const { client, input, place } = call
    const file = yield* openPath(call, 'read')
    const [offset, limit] = [atLeastOne(input.offset) ?? 1, atLeastOne(input.limit) ?? usualLines]
    const read = yield* remotely(() => client.fsRead(file, { offset, limit, cwd: place.cwd }))
    const { binary, content, totalLines, truncated } = read
    const next = `(More lines follow. Go on with offset ${read.offset + read.lines}.)`
    const text = binary ? '[binary file]' : truncated ? `${content.replace(/\n$/, '')}\n${next}` : content
    return result(call, text, { path: read.path, totalLines, truncated })
  }),

  write: Effect.fnUntraced(function* (call: Call) {
    const { client, input, place } = call
    const file = yield* openPath(call, 'write')
    const written = yield* remotely(() => client.fsWrite(file, textOf(input.content) ?? '', { cwd: place.cwd }))
    const text = `Wrote ${written.bytesWritten} bytes to ${written.path} on ${place.hostLabel}.`
    return result(call, text, { ...written, truncated: false })
  }),

  edit: Effect.fnUntraced(function* (call: Call) {
    const { client, input, place } = call
    const { cwd, hostLabel } = place
    const file = yield* openPath(call, 'edit')
    // Both go exactly as given: an indentation is part of the text.
    const [target, replacement] = [textOf(input.oldString) ?? '', textOf(input.newString) ?? '']
    if (input.replaceAll === true) {
      return yield* refusal(
        `${hostLabel} replaces one place at a time. Leave replaceAll out and name each with its lines.`,
      )
    }
    if (!target) {
      if (yield* remotely(() => client.exists(file, { cwd }))) {
        return yield* refusal('oldString must be non-empty when editing an existing file.')
      }
      const { bytesWritten, path: made } = yield* remotely(() => client.fsWrite(file, replacement, { cwd }))
      return result(call, `Wrote ${bytesWritten} bytes to ${made} on ${hostLabel}.`, { path: made, appliedEdits: 1 })
    }
    const edited = yield* remotely(() => client.fsEdit(file, [{ target, replacement }], { cwd }))
    const { appliedEdits, bytesWritten, path: changed } = edited
    const text = `Applied ${appliedEdits} edit(s) to ${changed} on ${hostLabel} (${bytesWritten} bytes).`
    return result(call, text, { path: changed, appliedEdits, truncated: false })
  }),

  glob: Effect.fnUntraced(function* (call: Call) {
    const { client, input, place } = call
    const folder = yield* openPath(call, 'glob')
    const search = { cwd: path.posix.resolve(place.cwd, folder), maxEntries: mostEntries }
    const found = yield* remotely(() => client.fsGlob(trimmedTextOf(input.pattern) ?? '*', search))
    const entries = found.entries.map((entry) => path.posix.join(path.posix.isAbsolute(entry) ? '' : folder, entry))
    const { truncated } = found
    return result(call, entries.join('\n') || 'No files match.', { count: entries.length, truncated })
  }),

  grep: Effect.fnUntraced(function* (call: Call) {
    const { client, input, place } = call
    const folder = yield* openPath(call, 'grep')
    const { matches, truncated } = yield* remotely(() =>
      client.fsGrep(textOf(input.pattern) ?? '', {
        cwd: place.cwd,
        path: folder === '.' ? undefined : folder,
        regex: true,
        glob: trimmedTextOf(input.include),
      }),
    )
    const lines = matches.map((match) => `${match.path}:${match.line}:${match.text}`)
    return result(call, lines.join('\n') || 'No matches found.', { count: matches.length, truncated })
  }),

  patch: ({ place }) =>
    refusal(`\`patch\` can't reach ${place.hostLabel}, where this session works. Use \`edit\` or \`write\`.`),
  read_pdf: ({ place }) =>
    refusal(`\`read_pdf\` can't reach ${place.hostLabel}, where this session works. Use \`shell\`.`),
}

const refusal = (message: string) => Effect.fail(new EngineToolError({ message }))

const remotely = <Result>(work: () => Promise<Result>) =>
  Effect.tryPromise({ try: work, catch: (error) => new EngineToolError({ message: messageOf(error) }) })

const result = ({ place }: Call, content: string, metadata: Readonly<Record<string, unknown>>): EngineToolResult => ({
  content,
  metadata: { ...metadata, remoteHostId: place.hostId, remoteHostLabel: place.hostLabel },
})

/** Asks what the engine's own tools ask about a path. Where links lead, only the other computer knows. */
const openPath = Effect.fnUntraced(function* ({ context, engine, input, place }: Call, action: string) {
  const { sessionID } = context
  const given = trimmedTextOf(input.path) ?? '.'
  if (/^~($|\/)/.test(given)) return yield* refusal(`"~" has no meaning in ${given}. Name the whole path.`)
  const message = `On ${place.hostLabel}`
  const absolute = path.posix.resolve(place.cwd, given)
  const inside = path.posix.relative(place.cwd, absolute)
  const isOutside = inside === '..' || inside.startsWith('../')
  const folder = [path.posix.join(path.posix.dirname(absolute), '*')]
  if (isOutside) {
    const asked = { action: 'external_directory', resources: folder, save: folder, message }
    const metadata = { changes: action === 'write' || action === 'edit', paths: [absolute] }
    yield* engine.permission.assert({ sessionID, ...asked, metadata })
  }
  const resources = [isOutside ? absolute : inside || '.']
  yield* engine.permission.assert({ sessionID, action, resources, save: isOutside ? folder : resources, message })
  return given
})

function atLeastOne(value: unknown): number | undefined {
  const number = numberOf(value)
  return number !== undefined && number >= 1 ? Math.floor(number) : undefined
}

const tellEveryMs = 300
const toldCharacters = 4000

/** What a command prints is shown while it runs. */
function showOutput({ progress }: ToolContext) {
  let output = ''
  let toldAt = 0
  const show = (text: string) => {
    output = (output + text).slice(-toldCharacters)
    if (Date.now() - toldAt < tellEveryMs) return
    toldAt = Date.now()
    Effect.runFork(progress({ output }))
  }
  return { onStdout: show, onStderr: show }
}
