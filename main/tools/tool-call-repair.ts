/*
 * Turns the loose input of a dynamic tool call into one resolved tool with its arguments, or into
 * an error text that tells the model what to do next. The name is found first, then split from its
 * namespace, then looked up; arguments are gathered only once exactly one tool is left.
 */
import { type JsonRecord, parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { NamespaceListing, ResolvedDynamicCall } from './dynamic-tools.ts'
import { findTools, namesOf, splitQualifiedName } from './tool-lookup.ts'

const toolNameFields = ['toolName', 'tool_name', 'tool', 'name']
const argumentFields = ['arguments', 'args', 'input', 'parameters']
/** What isn't the tool's own, also when a model puts the tool's arguments beside it. */
const ownFields = new Set([
  'namespace',
  ...toolNameFields,
  ...argumentFields,
  'requestApproval',
  'request_approval',
  'approvalReason',
  'approval_reason',
])

/**
 * What a model means with the input of `call_dynamic_tool`. Small models depend on each of these repairs: they take other
 * field names, write arguments as text or beside the name, and guess the namespace.
 */
export function repairToolCall(
  namespaces: readonly NamespaceListing[],
  call: JsonRecord,
): ResolvedDynamicCall | { readonly ok: false; readonly error: string } {
  // The fields are tried in their order above, so `toolName` beats `name` when both hold a text.
  const named = toolNameFields.map((field) => textOf(call[field])).find((name) => name !== undefined)
  const { namespace, toolName } = splitQualifiedName(namespaces, call.namespace, named)
  if (!toolName) {
    return failure(
      'Missing required `toolName` in `call_dynamic_tool`. Call `get_dynamic_tools({})` to list available tools.',
    )
  }
  // An exact match comes alone. Several entries therefore mean that the namespace was missing or
  // wrong and the name alone doesn't decide.
  const [entry, ...others] = findTools(namespaces, namespace, toolName)
  if (!entry) {
    const where = namespace ? ` (requested namespace "${namespace}")` : ''
    return failure(
      `Unknown dynamic tool "${toolName}"${where}. Available namespaces: ${namesOf(namespaces)}. Call \`get_dynamic_tools({})\` to inspect available tools.`,
    )
  }
  if (others.length > 0) {
    return failure(
      `Ambiguous toolName "${toolName}" exists in multiple namespaces (${namesOf([entry, ...others])}). Pass the target \`namespace\` explicitly.`,
    )
  }
  // `namespaceRepaired` is also true when the call named no namespace at all. Approval is
  // requested by a literal true, not by the text "true".
  return {
    ok: true,
    entry,
    ...argumentsOf(call),
    namespaceRepaired: entry.namespace !== namespace,
    requestApproval: call.requestApproval === true || call.request_approval === true,
    approvalReason: trimmedTextOf(call.approvalReason) ?? trimmedTextOf(call.approval_reason) ?? '',
  }
}

const failure = (error: string) => ({ ok: false, error }) as const

function argumentsOf(call: JsonRecord) {
  // A null passes the turn to the next field, so `{ arguments: null, args: {…} }` still finds its
  // arguments.
  const given = argumentFields.map((field) => call[field]).find((value) => value !== undefined && value !== null)
  const inPlace = (typeof given === 'string' ? parseRecord(given) : recordOf(given)) ?? {}
  // What stands in the arguments proper wins over the same field beside them: with `args: { path:
  // 'a' }`, `path: 'b'` and `limit: 5` the tool gets path "a" and limit 5.
  const beside = Object.entries(call).filter(([field]) => !ownFields.has(field) && !Object.hasOwn(inPlace, field))
  const all = [...Object.entries(inPlace), ...beside]
  return {
    arguments: Object.fromEntries(all.filter(([, value]) => value !== null)),
    flattenedRepaired: beside.length > 0,
  }
}
