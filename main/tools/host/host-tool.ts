import type { JsonSchema } from '#platform/engine/index.ts'
import type { HostBackend } from './host-backend.ts'
import type { ToolArguments } from './tool-arguments.ts'

/** A tool for agents outside of this program. */
export interface HostTool {
  readonly name: string
  readonly description: string
  readonly properties: Readonly<Record<string, JsonSchema>>
  readonly required?: readonly string[]
  /** Where clients read the view that shows its results. */
  readonly resourceUri?: string
  /**
   * Throws when an argument is missing or wrong. Undefined when the host doesn't offer what the tool needs.
   * `workspace` is the folder that the host has open.
   */
  readonly call: (backend: HostBackend, args: ToolArguments, workspace: string) => Promise<object> | undefined
}

/** As MCP clients are told of it. */
export const describeTool = ({ name, description, properties, required, resourceUri }: Omit<HostTool, 'call'>) => ({
  name,
  description,
  ...(resourceUri && { _meta: { ui: { resourceUri } } }),
  inputSchema: { type: 'object', properties, ...(required && { required }), additionalProperties: false },
})

export const string: JsonSchema = { type: 'string' }
export const number: JsonSchema = { type: 'number' }
export const boolean: JsonSchema = { type: 'boolean' }
export const object: JsonSchema = { type: 'object' }
export const strings: JsonSchema = { type: 'array', items: string }
export const oneOf = (choices: readonly string[]): JsonSchema => ({ type: 'string', enum: choices })
