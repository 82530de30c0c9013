import { Predicate } from 'effect'

/** They hold values of the server's own, where null may mean something. */
const ownValues = ['inputSchema', 'outputSchema', 'structuredContent', '_meta']

/**
 * An answer of a server as the protocol wants it. Many write null for what they leave out, and some describe no
 * arguments: for one such tool the client would refuse all others, too.
 */
export function lenientResult(result: object): object {
  const { tools, ...rest } = withoutNulls(result) as Readonly<Record<string, unknown>>
  if (Array.isArray(tools)) return { ...rest, tools: tools.filter(Predicate.isObject).map(withArguments) }
  return 'structuredContent' in rest ? { content: [], ...rest } : rest
}

const withArguments = (tool: object) => {
  const { inputSchema } = tool as { inputSchema?: unknown }
  // Some providers refuse a whole request for one tool without a list of its arguments.
  return {
    ...tool,
    inputSchema: { properties: {}, ...(Predicate.isObject(inputSchema) && inputSchema), type: 'object' },
  }
}

function withoutNulls(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutNulls)
  if (!Predicate.isObject(value)) return value
  const members = Object.entries(value).filter(([, member]) => member !== null)
  return Object.fromEntries(
    members.map(([name, member]) => [name, ownValues.includes(name) ? member : withoutNulls(member)]),
  )
}
