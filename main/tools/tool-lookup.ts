/*
 * Answers a model's questions about the dynamic tools as indented JSON or as a sentence that says
 * why nothing fits. A question leads to one tool, to a whole namespace or to a search by pattern,
 * in that order of precedence. Splitting a qualified name and finding a tool by it are shared with
 * the repair of tool calls, so looking up and calling understand a name in the same way. Patterns
 * come from the model and are run in a context of their own with a time limit.
 */
import { runInNewContext } from 'node:vm'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { DynamicToolEntry, NamespaceListing } from './dynamic-tools.ts'
import { batchHint } from './namespace-notes.ts'

const longestFoundDescription = 160
/** Some patterns would go on for minutes. */
const longestSearchMs = 50

/** Answers `get_dynamic_tools`; undefined when it asks for nothing in particular. */
export function lookUpTools(namespaces: readonly NamespaceListing[], asked: JsonRecord): string | undefined {
  const { namespace, toolName } = splitQualifiedName(namespaces, asked.namespace, asked.toolName)
  const pattern = trimmedTextOf(asked.pattern)
  // A tool name outranks a pattern; when both are given the pattern is ignored.
  if (toolName) return oneTool(namespaces, namespace, toolName)
  if (!namespace && !pattern) return undefined

  const listing = namespaces.find((each) => each.namespace === namespace)
  if (namespace && !listing) {
    return `Unknown or empty dynamic namespace "${namespace}". Available namespaces: ${namesOf(namespaces)}.`
  }
  // Without a namespace there is no listing, and the pattern is tried on the tools of all
  // namespaces.
  const tools = listing?.tools ?? namespaces.flatMap((each) => each.tools)
  return pattern ? search(tools, namespace, pattern) : wholeNamespace(namespaces, namespace ?? '', tools)
}

/**
 * `lsp.definition` and `lsp:definition` name both, unless a tool is called just so. A namespace that is named beside them
 * counts more.
 */
export function splitQualifiedName(
  namespaces: readonly NamespaceListing[],
  givenNamespace: unknown,
  givenName: unknown,
) {
  const namespace = trimmedTextOf(givenNamespace)
  const toolName = trimmedTextOf(givenName)
  // Exactly one separator is understood: `a.b.c` doesn't match and stays a whole name.
  const parts = /^([\w-]+)[.:]([\w-]+)$/.exec(toolName ?? '')
  // A tool whose real name contains a dot or colon must be found before any splitting, or it could
  // never be reached.
  if (!parts || namespaces.some(({ tools }) => tools.some((tool) => tool.toolName === toolName))) {
    return { namespace, toolName }
  }
  // Namespace `git` beside `lsp.definition` gives `git` and `definition`. If `git` has no such
  // tool, `findTools` still falls back on its namesakes.
  return { namespace: namespace ?? parts[1], toolName: parts[2] }
}

/** The tool itself, else all of that name elsewhere: models often forget the namespace or take a wrong one. */
export function findTools(
  namespaces: readonly NamespaceListing[],
  namespace: string | undefined,
  toolName: string,
): readonly DynamicToolEntry[] {
  const sameName = namespaces.flatMap(({ tools }) => tools.filter((tool) => tool.toolName === toolName))
  const exact = sameName.find((tool) => tool.namespace === namespace)
  // A wrong namespace isn't an error here: the caller gets the namesakes, and has to treat more
  // than one as ambiguous.
  return exact ? [exact] : sameName
}

export const namesOf = (entries: readonly { readonly namespace: string }[]) =>
  entries.map(({ namespace }) => namespace).join(', ') || '(none)'

function oneTool(namespaces: readonly NamespaceListing[], namespace: string | undefined, toolName: string): string {
  const [tool, ...others] = findTools(namespaces, namespace, toolName)
  if (!tool) {
    const where = namespace ? ` in namespace "${namespace}"` : ''
    return `No dynamic tool "${toolName}" found${where}. Available namespaces: ${namesOf(namespaces)}.`
  }
  if (others.length > 0) {
    return `Multiple namespaces define tool "${toolName}": ${namesOf([tool, ...others])}. Specify \`namespace\` explicitly.`
  }
  return asJson({
    mode: 'single_tool',
    namespace: tool.namespace,
    ...described(tool),
    ...hintFor(namespaces, tool.namespace),
  })
}

function wholeNamespace(
  namespaces: readonly NamespaceListing[],
  namespace: string,
  tools: readonly DynamicToolEntry[],
): string {
  return asJson({
    mode: 'namespace',
    namespace,
    count: tools.length,
    ...hintFor(namespaces, namespace),
    tools: tools.map(described),
  })
}

const described = ({ toolName, description, inputSchema }: DynamicToolEntry) => ({
  toolName,
  description,
  parameters: inputSchema,
})

/** Where a script may call many tools at once, the model learns of it with the tools that it is meant for. */
function hintFor(namespaces: readonly NamespaceListing[], namespace: string) {
  // The hint makes sense only while `execute_batch` is really on offer, so the listings are asked
  // each time.
  const canBatch = namespaces.some(
    (each) => each.namespace === 'vantrel' && each.tools.some(({ toolName }) => toolName === 'execute_batch'),
  )
  return canBatch && namespace !== 'vantrel' && namespace !== 'lsp' ? { batchOrchestrationHint: batchHint } : {}
}

/**
 * Matches carry the names of their parameters, not the schemas; for those a model asks again with
 * `toolName`.
 */
function search(tools: readonly DynamicToolEntry[], namespace: string | undefined, pattern: string): string {
  // The qualified name is among the texts, so that a pattern such as `^lsp\.def` fits. The groups
  // keep the order of the tools, which lets the filter below go by index.
  const fits = fitting(
    pattern,
    tools.map(({ description, namespace, toolName }) => [namespace, toolName, `${namespace}.${toolName}`, description]),
  )
  const found = tools.filter((_, index) => fits[index])
  return asJson({
    mode: namespace ? 'namespace_search' : 'global_search',
    namespace,
    pattern,
    count: found.length,
    matches: found.map((tool) => ({
      namespace: tool.namespace,
      toolName: tool.toolName,
      description: compact(tool.description),
      ...parameterNames(tool.inputSchema),
    })),
  })
}

/** In which groups a text fits. A pattern that is no regular expression, or takes too long, is looked for as it stands. */
function fitting(pattern: string, groups: readonly (readonly string[])[]): readonly boolean[] {
  try {
    // A regular expression blocks the thread while it runs and can't be stopped from outside; the
    // timeout of `node:vm` ends it by throwing. The value is that of the script's last expression.
    return runInNewContext(searchScript, { pattern, groups }, { timeout: longestSearchMs })
  } catch {
    // `foo(` is no valid expression, so it lands here and finds descriptions that contain "foo("
    // in any case.
    const lower = pattern.toLowerCase()
    return groups.map((texts) => texts.some((text) => text.toLowerCase().includes(lower)))
  }
}

/**
 * The pattern arrives as a global, not pasted into the source, so quotes in it do no harm. Without
 * the flag `g` the expression keeps no position between texts and can be used for all of them.
 */
const searchScript = `
  const expression = new RegExp(pattern, 'i')
  groups.map((texts) => texts.some((text) => expression.test(text)))`

function compact(description: string): string {
  const text = description.replace(/\s+/g, ' ').trim()
  // The ellipsis counts too: of 200 characters at most 159 stay, which makes 160 with it.
  return text.length > longestFoundDescription ? `${text.slice(0, longestFoundDescription - 1).trimEnd()}…` : text
}

function parameterNames(schema: JsonRecord) {
  // A name that is required but has no entry in `properties` appears in neither list.
  const required = new Set(listOf(schema.required, textOf))
  const names = Object.keys(recordOf(schema.properties) ?? {}).toSorted()
  return {
    requiredParams: names.filter((name) => required.has(name)),
    optionalParams: names.filter((name) => !required.has(name)),
  }
}

const asJson = (value: unknown) => JSON.stringify(value, null, 2)
