/*
 * Lets the model look up and call tools by name through the registry. Both tools first bring the
 * registry in line with what the engine has now for this session, since lookups and calls are
 * answered from it. A call is then resolved to an entry, and the entry's source decides how the
 * approval travels: inside the arguments for an external tool, or through the shared `mcp.reasons`
 * for the others.
 */
import { Effect, Schema } from 'effect'
import { EngineToolError, type JsonSchema, type ToolContext, type ToolDefinition } from '#platform/engine/index.ts'
import { approvalKey, type HarnessPluginContext } from '../context.ts'
import { syncDynamicTools } from './dynamic-tools.ts'

/**
 * Each field is optional, so an empty object is a valid lookup.
 */
const Lookup = Schema.Struct({
  namespace: Schema.optional(Schema.String),
  toolName: Schema.optional(Schema.String),
  pattern: Schema.optional(
    Schema.String.annotate({ description: 'A regular expression over names and descriptions.' }),
  ),
})

/** No Effect schema: what a model sends in other places is put right, not dropped. */
const callSchema: JsonSchema = {
  type: 'object',
  properties: {
    namespace: { type: 'string' },
    toolName: { type: 'string' },
    arguments: { type: 'object', additionalProperties: true },
    requestApproval: { type: 'boolean' },
    approvalReason: { type: 'string', description: 'What the tool will change outside, in words for the user.' },
  },
  required: ['toolName'],
  additionalProperties: true,
}

/** Two tools through which a model reaches all those that its own list leaves out. */
export function gatewayTools(harness: HarnessPluginContext): readonly ToolDefinition[] {
  const { cfg, diag, mcp, neighbours } = harness
  const { dynamicTools } = neighbours
  if (!dynamicTools || !cfg.dynamicTools) return []
  // Failures of the sync are turned into `EngineToolError`, the same kind of error with which a
  // call that can't be resolved ends.
  const currentTools = ({ sessionID }: ToolContext) =>
    syncDynamicTools(harness, sessionID).pipe(Effect.mapError(({ message }) => new EngineToolError({ message })))
  return [
    {
      name: 'get_dynamic_tools',
      description:
        'Looks up the tools that your own list leaves out. Without arguments an overview; with `namespace` all its schemas; with `toolName` the schema of one tool; with `pattern` a search.',
      options: { codemode: false, readOnly: true },
      input: Lookup,
      execute: Effect.fnUntraced(function* (input: typeof Lookup.Type, context: ToolContext) {
        yield* currentTools(context)
        diag.dynamicToolLookups += 1
        return { content: dynamicTools.lookup(input) }
      }),
    },
    {
      name: 'call_dynamic_tool',
      description:
        'Calls a tool that `get_dynamic_tools` lists, with the `arguments` of its schema. One that changes something outside also needs `requestApproval: true` and an `approvalReason`.',
      options: { codemode: false },
      input: callSchema,
      execute: Effect.fnUntraced(function* (input: unknown, context: ToolContext) {
        // The list is kept, because the permission of a target that isn't external is looked up in
        // it below.
        const tools = yield* currentTools(context)
        const call = dynamicTools.resolveCall(input)
        if (!call.ok) return yield* new EngineToolError({ message: call.error })
        // Counted only once the call is resolved, so one that names no usable tool doesn't raise
        // the number.
        diag.dynamicToolCalls += 1
        if (call.namespaceRepaired) diag.dynamicToolNamespaceRepairs += 1
        if (call.flattenedRepaired) diag.dynamicToolArgFlattenRepairs += 1

        const { entry, requestApproval, approvalReason } = call
        if (entry.source === 'external') {
          // If neither field was given, this is falsy and spreading it adds nothing. It is spread
          // last, so it wins over arguments of the same names; the connected tool takes both
          // fields out again before it runs.
          const approval = (requestApproval || approvalReason) && { requestApproval, approvalReason }
          return yield* context.tool.call(entry.targetId, { ...call.arguments, ...approval })
        }
        // A server of the engine's own would take the reason for an argument. The person's question shows it.
        const target = tools.find(({ id }) => id === entry.targetId)
        // Made of session and permission, so that a reason given in one session isn't shown for
        // another.
        const key = approvalKey(context.sessionID, target?.options?.permission ?? '')
        // Has to be set before the call, during which the question is asked. `Effect.ensuring`
        // removes it after success, failure and interruption alike, so a later call can't show an
        // old reason.
        if (approvalReason) mcp.reasons.set(key, approvalReason)
        return yield* context.tool
          .call(entry.targetId, call.arguments)
          .pipe(Effect.ensuring(Effect.sync(() => mcp.reasons.delete(key))))
      }),
    },
  ]
}
