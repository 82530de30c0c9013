/*
 * Reads the engine's configuration from two JSON sources, the file in the configuration folder and
 * the content given in the definition, and checks both against one schema. Either may be missing
 * and then counts as an empty object. Whatever else goes wrong ends in an EngineError of code
 * 'invalid' that names the source.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect, Schema } from 'effect'
import { EngineError, engineNames } from './contract/common.ts'
import type { EngineConfig, EngineDefinition } from './contract/engine.ts'

const McpServer = Schema.Union([
  Schema.Struct({
    type: Schema.Literal('local'),
    command: Schema.Array(Schema.String),
    environment: Schema.optional(Schema.Record(Schema.String, Schema.String)),
    enabled: Schema.optional(Schema.Boolean),
  }),
  Schema.Struct({
    type: Schema.Literal('remote'),
    url: Schema.String,
    headers: Schema.optional(Schema.Record(Schema.String, Schema.String)),
    enabled: Schema.optional(Schema.Boolean),
  }),
])

const Config = Schema.Struct({
  model: Schema.optional(Schema.String),
  compaction: Schema.optional(
    Schema.Struct({
      buffer: Schema.optional(Schema.Union([Schema.String, Schema.Number])),
      background: Schema.optional(Schema.Literal(false)),
      keep: Schema.optional(Schema.Struct({ tokens: Schema.optional(Schema.Number) })),
    }),
  ),
  mcp: Schema.optional(Schema.Record(Schema.String, McpServer)),
})

/**
 * Parses and checks in one step, so broken JSON and a wrong type fail alike.
 */
const decode = Schema.decodeUnknownEffect(Schema.fromJsonString(Config))

/** The configuration file, if there is one; members of the definition's own content replace those of the file. */
export const readConfig = Effect.fnUntraced(function* ({ config }: EngineDefinition) {
  const file = join(config.directory, engineNames.configFile)
  const text = yield* Effect.tryPromise({
    // Only a missing file counts as empty; one that exists but can't be read is an error.
    try: () => readFile(file, 'utf8').catch((error) => (error.code === 'ENOENT' ? '{}' : Promise.reject(error))),
    catch: (cause) => invalid(file, cause),
  })
  const fromFile = yield* Effect.mapError(decode(text), (cause) => invalid(file, cause))
  const given = yield* Effect.mapError(decode(config.content ?? '{}'), (cause) => invalid('the given content', cause))
  // Members are replaced whole, not merged: a given `compaction` with only a `buffer` drops the
  // `keep` of the file.
  return { ...fromFile, ...given } satisfies EngineConfig
})

const invalid = (source: string, cause: unknown) =>
  new EngineError({
    code: 'invalid',
    message: `The engine's configuration in ${source} can't be read: ${cause}`,
    cause,
  })
