import type { JsonSchema, RegisteredTool } from '#platform/engine/index.ts'
import { recordOf } from '#shared/json/fields.ts'
import { batchToolDescription, noteOfNamespace } from './namespace-notes.ts'
import { repairToolCall } from './tool-call-repair.ts'
import { toToolInputJsonSchema } from './tool-input-schema.ts'
import { lookUpTools } from './tool-lookup.ts'

/** Tools that a part of the program adds while it runs. The harness makes tools of the engine from them. */
export interface DynamicNamespace {
  readonly namespace: string
  /** What the model reads of the namespace as a whole. */
  readonly description?: string
  readonly instructions?: string
  readonly tools: readonly DynamicTool[]
  readonly deniedTools?: readonly string[]
  /** Tools that don't say `readOnly` need the person's approval. */
  readonly requireApprovalByDefault?: boolean
}

export interface DynamicTool {
  readonly name: string
  readonly description: string
  readonly inputSchema: JsonSchema
  /** The action of its permission, when that isn't `mcp.<namespace>.<name>`. */
  readonly permission?: string
  readonly requiresApproval?: boolean
  readonly readOnly?: boolean
  /** What it throws, the model reads as the call's error. */
  readonly execute: (
    input: Readonly<Record<string, unknown>>,
    context: { readonly sessionID: string; readonly cwd: string; readonly signal: AbortSignal },
  ) => Promise<string | { readonly text: string; readonly metadata?: Readonly<Record<string, unknown>> }>
}

export interface DynamicToolEntry {
  readonly namespace: string
  readonly toolName: string
  readonly description: string
  readonly inputSchema: JsonSchema
  /** The engine's id of the tool. */
  readonly targetId: string
  /** `external`: of a connected namespace. */
  readonly source: 'engine' | 'external'
  readonly readOnly?: boolean
  readonly requiresApproval: boolean
  readonly explicitlyDenied: boolean
}

export interface ResolvedDynamicCall {
  readonly ok: true
  readonly entry: DynamicToolEntry
  readonly arguments: Readonly<Record<string, unknown>>
  readonly namespaceRepaired: boolean
  readonly flattenedRepaired: boolean
  readonly requestApproval: boolean
  readonly approvalReason: string
}

export interface SyncOptions {
  readonly suppressEngineSessionSearch?: boolean
  readonly allowProgrammaticBatchTool?: boolean
  readonly suppressDelegateTool?: boolean
  /** `websearch` has nobody to ask. */
  readonly suppressWebSearch?: boolean
}

/** A connected namespace as it is written into a session's folder. */
export interface ProjectedNamespace {
  readonly namespace: string
  readonly source: 'mcp'
  readonly description: string
  readonly instructions: string
  readonly tools: readonly { readonly name: string; readonly description: string; readonly jsonSchema: JsonSchema }[]
}

export interface NamespaceListing {
  readonly namespace: string
  readonly note: string
  readonly tools: readonly DynamicToolEntry[]
}

/** Tools that are declared to the model with every request. All others it finds and calls through this registry. */
export const staticCoreTools: ReadonlySet<string> = new Set([
  'ack_notification',
  'bash',
  'call_dynamic_tool',
  'edit',
  'get_dynamic_tools',
  'glob',
  'grep',
  'patch',
  'question',
  'read',
  'shell',
  'write',
])

/**
 * Keeps the agent's secondary tools out of what is sent with every request: the model finds them with `get_dynamic_tools`
 * and calls them with `call_dynamic_tool`. Both are declared by the harness and answered here.
 */
export class DynamicToolRegistry {
  #engineEntries = new Map<string, DynamicToolEntry>()
  #externalEntries = new Map<string, DynamicToolEntry>()
  #connected = new Map<string, DynamicNamespace>()
  #reload?: () => Promise<void>

  /** Called after a namespace came or went: the engine's own list must follow. */
  setReloadHook(reload: () => Promise<void>): void {
    this.#reload = reload
  }

  /** Replaces what was known of the engine's tools. */
  syncEngineTools(tools: readonly RegisteredTool[], options: SyncOptions = {}): void {
    this.#engineEntries.clear()
    const hasBatchTool = tools.some(({ name }) => name === 'execute_batch')
    for (const tool of tools) {
      const namespace = tool.options?.namespace?.trim() ?? ''
      if (tool.name === 'execute') {
        if (options.allowProgrammaticBatchTool && !hasBatchTool) {
          this.#addEngineEntry(tool, 'vantrel', 'execute_batch', batchToolDescription)
        }
      } else if (!this.#staysOut(tool.name, namespace, options)) {
        this.#addEngineEntry(tool, namespace || 'vantrel', tool.name, tool.description)
      }
    }
  }

  #staysOut(name: string, namespace: string, options: SyncOptions): boolean {
    return (
      name.startsWith('__vx_container_') ||
      (name === 'delegate_agent' && options.suppressDelegateTool === true) ||
      (name === 'websearch' && options.suppressWebSearch === true) ||
      (name === 'execute_batch' && options.allowProgrammaticBatchTool === false) ||
      (!namespace && staticCoreTools.has(name)) ||
      (namespace === 'engine.session' && options.suppressEngineSessionSearch === true) ||
      this.#connected.has(namespace)
    )
  }

  #addEngineEntry(tool: RegisteredTool, namespace: string, toolName: string, description: string): void {
    this.#engineEntries.set(keyOf(namespace, toolName), {
      namespace,
      toolName,
      description,
      inputSchema: toToolInputJsonSchema(tool.input),
      targetId: tool.id,
      source: 'engine',
      requiresApproval: false,
      explicitlyDenied: false,
    })
  }

  /** Replaces a namespace of the same name as a whole. */
  async connectNamespace(registration: DynamicNamespace): Promise<void> {
    const namespace = registration.namespace.trim()
    if (!namespace) throw new Error('Dynamic tool namespace must be non-empty.')
    this.disconnectNamespaceSync(namespace)
    this.#connected.set(namespace, registration)
    const denied = new Set(registration.deniedTools?.map((name) => name.trim()))
    for (const tool of registration.tools) {
      const toolName = tool.name.trim()
      if (!toolName) continue
      this.#externalEntries.set(keyOf(namespace, toolName), {
        namespace,
        toolName,
        description: tool.description,
        inputSchema: tool.inputSchema,
        // As the engine makes the id of a tool that has a namespace.
        targetId: `${namespace.replaceAll('.', '_')}_${toolName.replace(/[^\w-]/g, '_')}`,
        source: 'external',
        readOnly: tool.readOnly,
        requiresApproval:
          tool.requiresApproval === true ||
          tool.readOnly === false ||
          (registration.requireApprovalByDefault === true && !tool.readOnly),
        explicitlyDenied: denied.has(toolName),
      })
    }
    await this.#reload?.()
  }

  /** Gives whether it was connected. */
  async disconnectNamespace(name: string): Promise<boolean> {
    const wasConnected = this.disconnectNamespaceSync(name)
    if (wasConnected) await this.#reload?.()
    return wasConnected
  }

  disconnectNamespaceSync(name: string): boolean {
    const namespace = name.trim()
    for (const [key, entry] of this.#externalEntries) {
      if (entry.namespace === namespace) this.#externalEntries.delete(key)
    }
    return this.#connected.delete(namespace)
  }

  /** As they were connected, in that order. */
  getExternalNamespaceRegistrations(): readonly DynamicNamespace[] {
    return [...this.#connected.values()]
  }

  listAllEntries(): readonly DynamicToolEntry[] {
    return [...new Map([...this.#engineEntries, ...this.#externalEntries]).values()].toSorted(
      (a, b) => collator.compare(a.namespace, b.namespace) || collator.compare(a.toolName, b.toolName),
    )
  }

  listNamespaces(): readonly NamespaceListing[] {
    return [...Map.groupBy(this.listAllEntries(), ({ namespace }) => namespace)]
      .toSorted(([a], [b]) => (a < b ? -1 : 1))
      .map(([namespace, tools]) => ({ namespace, note: this.#noteOf(namespace), tools }))
  }

  #noteOf(namespace: string): string {
    return this.#connected.get(namespace)?.description?.trim() || noteOfNamespace(namespace)
  }

  /** All these tools with what they are for; "" without any. `known` makes it the few lines that stand in a prompt. */
  buildCatalogSection({ known }: { readonly known?: readonly string[] } = {}): string {
    const lines = this.listNamespaces().flatMap(({ namespace, note, tools }) => {
      const names = tools
        .filter(({ targetId, toolName }) => !known?.includes(namespace === 'vantrel' ? toolName : targetId))
        .map(({ toolName }) => toolName)
      if (names.length === 0) return []
      const list = names.join(', ')
      return known
        ? [`- \`${namespace}\`: ${list}`]
        : [`- namespace \`${namespace}\`: ${note} Tools (${names.length}): ${list}`]
    })
    if (lines.length === 0) return ''
    return [
      '<dynamic_tool_catalog>',
      'Secondary and MCP tools are offloaded from static tool declarations. Call `get_dynamic_tools` to inspect full JSON Schemas and `call_dynamic_tool` (`{ namespace, toolName, arguments }`) to invoke them:',
      ...lines,
      '</dynamic_tool_catalog>',
    ].join('\n')
  }

  /** The connected namespaces, for the files that a session can read its tools in. */
  exportProjectedNamespaces(): readonly ProjectedNamespace[] {
    return [...this.#connected].map(([namespace, { description = '', instructions = '', tools }]) => ({
      namespace,
      source: 'mcp',
      description,
      instructions,
      tools: tools.flatMap((tool) => {
        const entry = this.#externalEntries.get(keyOf(namespace, tool.name.trim()))
        return entry ? [{ name: entry.toolName, description: entry.description, jsonSchema: entry.inputSchema }] : []
      }),
    }))
  }

  /** The answer of `get_dynamic_tools`: an overview, a namespace, one tool, or what a pattern finds. */
  lookup(input: unknown): string {
    return (
      lookUpTools(this.listNamespaces(), recordOf(input) ?? {}) ??
      (this.buildCatalogSection() || 'No dynamic tool namespaces are currently registered.')
    )
  }

  /** What a model means with the input of `call_dynamic_tool`. */
  resolveCall(input: unknown): ResolvedDynamicCall | { readonly ok: false; readonly error: string } {
    return repairToolCall(this.listNamespaces(), recordOf(input) ?? {})
  }

  /** The tool behind the gateway that a model has called by its bare name. */
  resolveDirectOffloadedTool(toolName: string): DynamicToolEntry | undefined {
    if (staticCoreTools.has(toolName) || toolName === 'execute') return undefined
    const entries = this.listAllEntries()
    const sameName = entries.filter((entry) => entry.toolName === toolName)
    return entries.find(({ targetId }) => targetId === toolName) ?? (sameName.length === 1 ? sameName[0] : undefined)
  }
}

const collator = new Intl.Collator()
const keyOf = (namespace: string, toolName: string) => `${namespace}:${toolName}`
