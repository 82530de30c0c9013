/*
 * Offers the language services to agents as a namespace of four read-only tools. Each tool has a
 * schema for the model and a function that turns the model's loose input into a typed wish for the
 * manager. A shared wrapper takes the call, evens out the name of the file field and gives the
 * answer back as JSON text. Errors of the manager pass through as rejections, so the agent can
 * read the reason.
 */
import type { JsonSchema } from '#platform/engine/index.ts'
import { booleanOf, type JsonRecord, listOf, numberOf, textOf } from '#shared/json/fields.ts'
import type { DynamicNamespace } from '../../dynamic-tools.ts'
import type { CodePosition } from './language-results.ts'
import { LspWorkspaceManager } from './lsp-workspace-manager.ts'

/**
 * Shared by definition and references, which both ask for a place. Which fields are required is
 * said by each tool.
 */
const position: Readonly<Record<string, JsonSchema>> = {
  filePath: { type: 'string', description: 'Workspace path or `file://` URI.' },
  line: { type: 'number', description: '1-based line number.' },
  character: { type: 'number', description: 'Optional 1-based character column.' },
  symbol: {
    type: 'string',
    description: 'Optional identifier name on `line` (recommended over manual column math).',
  },
}

/** The tools with language services of their own, which end with `dispose`. */
export function languageTools(manager = new LspWorkspaceManager()) {
  // The namespace and dispose hold the same manager, so ending it ends the services behind all
  // four tools.
  return { namespace: createLspNamespace(manager), dispose: () => manager.dispose() }
}

/** The tools by which agents ask the language services. */
export function createLspNamespace(manager: LspWorkspaceManager): DynamicNamespace {
  // Builds one tool from its parts. The list of required names is copied, and the schema admits no
  // fields beside those listed.
  const tool = (
    name: string,
    description: string,
    properties: Readonly<Record<string, JsonSchema>>,
    required: readonly string[],
    answer: (input: JsonRecord, cwd: string, signal: AbortSignal) => Promise<object>,
  ) => ({
    name,
    description,
    readOnly: true,
    permission: 'lsp', // it is no server that the person has connected
    inputSchema: { type: 'object', properties, required: [...required], additionalProperties: false },
    // Takes { path: "a.ts", line: 3 } as { filePath: "a.ts", line: 3 }. When both names are given,
    // filePath wins, because the rest of the input is spread after it.
    execute: async (
      // Models know the file by the name that it has for all other tools.
      { path: filePath, ...input }: JsonRecord,
      { cwd, signal }: { readonly cwd: string; readonly signal: AbortSignal },
    ) => JSON.stringify(await answer({ filePath, ...input }, cwd, signal), null, 2),
  })
  // The tests take the first two tools by their place, so diagnostics and definition have to stay
  // in front, in this order.
  return {
    namespace: 'lsp',
    description:
      'Language Server Protocol semantic navigation (`definition`, `references`, `symbols`) and incremental TypeScript/Vesk `diagnostics`.',
    requireApprovalByDefault: false,
    tools: [
      tool(
        'diagnostics',
        'Return structured TypeScript/Vesk compiler diagnostics (`file`, `line`, `col`, `severity`, `code`, `message`; capped at 15/file and 40 total, errors first).',
        {
          paths: {
            type: 'array',
            items: { type: 'string' },
            description: 'Optional workspace file or directory paths to check.',
          },
          severity: {
            type: 'string',
            enum: ['error', 'warning'],
            description: 'Filter to `error` only or include `warning`s.',
          },
        },
        [],
        ({ filePath, paths, severity }, cwd, signal) => {
          // A single file named by path or filePath is checked too, though the schema speaks of
          // paths. An empty list of paths is kept as it is and means the whole workspace. A
          // severity that isn't one of the two known words becomes undefined, which filters
          // nothing.
          const wish = {
            paths: listOf(paths ?? [filePath], textOf),
            severity: severities.find((each) => each === severity),
          }
          return manager.diagnostics(cwd, wish, signal)
        },
      ),
      tool(
        'definition',
        'Jump to exact symbol definition(s) from 1-based `{ filePath, line, symbol?, character? }` (pass `symbol` name on `line` to avoid manual column offsets).',
        position,
        ['filePath', 'line'],
        (input, cwd, signal) => manager.definition(cwd, positionOf(input), signal),
      ),
      tool(
        'references',
        'Find semantic call-sites and type references across the workspace for `{ filePath, line, symbol?, character? }` (disambiguating overloaded method names).',
        {
          ...position,
          includeDeclaration: { type: 'boolean', description: 'Include declaration site (default: true).' },
          maxResults: { type: 'number', description: 'Max references to return (max 100).' },
        },
        ['filePath', 'line'],
        ({ includeDeclaration, maxResults, ...input }, cwd, signal) => {
          // Where one of these is undefined, the language service uses its own default:
          // declarations included, and up to 100 references.
          const wish = { includeDeclaration: booleanOf(includeDeclaration), maxResults: numberOf(maxResults) }
          return manager.references(cwd, { ...positionOf(input), ...wish }, signal)
        },
      ),
      tool(
        'symbols',
        'List document outline symbols (when `filePath` is provided) or search workspace declarations (when `query` is provided).',
        {
          filePath: { type: 'string', description: 'Optional file path for document symbol outline.' },
          query: { type: 'string', description: 'Optional symbol substring query across workspace.' },
        },
        [],
        ({ filePath, query }, cwd, signal) =>
          manager.symbols(cwd, { filePath: textOf(filePath), query: textOf(query) }, signal),
      ),
    ],
  }
}

/**
 * Stands below its use, which is fine because it is read when a tool runs, long after the module
 * has loaded.
 */
const severities = ['error', 'warning'] as const

const positionOf = ({ character, filePath, line, symbol }: JsonRecord): CodePosition => ({
  filePath: textOf(filePath) ?? '',
  // Some models write numbers as texts.
  line: Number(line ?? 1),
  character: numberOf(character),
  symbol: textOf(symbol),
})
