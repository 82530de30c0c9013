import { readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import type { DiscoveredMcpServer, McpServerSource } from '#shared/contracts/mcp-connector.ts'
import { recordOf } from '#shared/json/fields.ts'
import { readFoundFileSync } from '../../../exec/workspace/found-file.ts'
import { parseCodexMcpToml } from './codex-toml.ts'
import { parseJsonc } from './jsonc.ts'
import { readServers, readServersAndProjects, type ServerDefinition } from './server-definition.ts'

export interface AgentPlaces {
  readonly homeDir?: string
  readonly workspaceDir?: string
  readonly geminiHome?: string
  readonly env?: NodeJS.ProcessEnv
}

interface Candidate {
  readonly agent: McpServerSource['agent']
  readonly filePath: string
  readonly read: (text: string) => readonly ServerDefinition[]
  /** The project that it belongs to. */
  readonly workspace?: string
}

/** The servers that other agents on this computer are configured with. A file that can't be read has none. */
export function discoverMcpConfigServers(places: AgentPlaces = {}): Omit<DiscoveredMcpServer, 'alreadyManaged'>[] {
  const home = path.resolve(places.homeDir ?? homedir())
  const open = places.workspaceDir?.trim() && path.resolve(places.workspaceDir.trim())
  const fillIn = (text: string) =>
    open ? text.replaceAll(OPEN_PROJECT, () => JSON.stringify(open).slice(1, -1)) : text
  const found = new Map<string, Omit<DiscoveredMcpServer, 'alreadyManaged'>>()
  const seen = new Set<string>()
  for (const { agent, filePath, read, workspace } of candidates(places, home, open)) {
    if (seen.has(filePath)) continue
    seen.add(filePath)
    for (const { project, ...written } of readFile(filePath, (text) => read(fillIn(text)), workspace)) {
      const definition = withFullPaths(written, project ?? workspace)
      const key = discoveredServerKey(definition)
      const known = found.get(key)
      const source: McpServerSource = {
        agent,
        filePath,
        displayPath: withTilde(filePath, home),
        ...(workspace && { ofWorkspace: true }),
        ...(project !== undefined && { project: withTilde(project, home) }),
        ...(definition.disabled && { disabled: true }),
      }
      found.set(key, {
        key,
        ...definition,
        ...known,
        valuesToEnter: [...new Set([...(known?.valuesToEnter ?? []), ...definition.valuesToEnter])],
        dropped: [...new Set([...(known?.dropped ?? []), ...definition.dropped])],
        disabled: definition.disabled && known?.disabled !== false,
        sources: [...(known?.sources ?? []), source],
      })
    }
  }
  return [...found.values()]
}

/** Names what lies in the project, or where the server was started, in full: here it starts in another folder. */
function withFullPaths({ cwd = '', ...server }: ServerDefinition, project = ''): Omit<ServerDefinition, 'cwd'> {
  if (server.transport !== 'stdio' || !(project || path.isAbsolute(cwd))) return server
  const inFull = (named: string) => {
    const place = path.resolve(project, cwd, named)
    const stats = statSync(place, { throwIfNoEntry: false })
    // A folder may have the name of a package.
    return stats?.isFile() || (stats && /^\.|[\\/]/.test(named)) ? place : named
  }
  const { args, command = '' } = server
  // One without a folder is a program of the system.
  return { ...server, command: /[\\/]/.test(command) ? inFull(command) : command, args: args?.map(inFull) }
}

/** In lower case: the servers that an agent has by itself, so that it isn't given them twice. */
export function findDelegateHomeMcpConfigs(
  harness: string,
  { homeDir = homedir(), geminiHome = path.join(homeDir, '.gemini') }: AgentPlaces = {},
): ReadonlySet<string> {
  const files: Readonly<Record<string, readonly string[]>> = {
    antigravity: [
      ...[path.join(geminiHome, 'config/mcp_config.json'), path.join(geminiHome, 'antigravity-cli/settings.json')],
      path.join(geminiHome, 'settings.json'),
    ],
    claude: [path.join(homeDir, '.claude.json'), path.join(homeDir, '.claude/settings.json')],
  }
  const names = (files[harness] ?? []).flatMap((file) =>
    readFile(file, (text) => Object.keys(recordOf(recordOf(JSON.parse(text))?.mcpServers) ?? {})),
  )
  return new Set(names.map((name) => name.trim().toLowerCase()).filter(Boolean))
}

/** How some agents name the open project in their files. */
// biome-ignore lint/suspicious/noTemplateCurlyInString: it is written so
const OPEN_PROJECT = '${workspaceFolder}'

const plain = (text: string) => readServers(parseJsonc(text))
const withProjects = (text: string) => readServersAndProjects(parseJsonc(text))

function candidates({ geminiHome, env = process.env }: AgentPlaces, home: string, workspace = ''): Candidate[] {
  const folder = (variable: string | undefined, usual: string) =>
    path.resolve(variable?.trim() || path.join(home, usual))
  const claude = folder(env.CLAUDE_CONFIG_DIR, '')
  const gemini = folder(geminiHome, '.gemini')
  return [
    { agent: 'claude', filePath: path.join(claude, '.claude.json'), read: withProjects },
    { agent: 'claude', filePath: path.join(home, '.claude.json'), read: withProjects },
    { agent: 'gemini', filePath: path.join(gemini, 'settings.json'), read: plain },
    { agent: 'antigravity', filePath: path.join(gemini, 'antigravity-cli/mcp_config.json'), read: plain },
    { agent: 'antigravity', filePath: path.join(gemini, 'antigravity/mcp_config.json'), read: plain },
    { agent: 'cursor', filePath: path.join(folder(env.CURSOR_CONFIG_DIR, '.cursor'), 'mcp.json'), read: plain },
    { agent: 'codex', filePath: path.join(folder(env.CODEX_HOME, '.codex'), 'config.toml'), read: parseCodexMcpToml },
    ...(workspace
      ? ([
          { agent: 'claude', filePath: path.join(workspace, '.mcp.json'), read: plain, workspace },
          { agent: 'cursor', filePath: path.join(workspace, '.cursor/mcp.json'), read: plain, workspace },
        ] as const)
      : []),
  ]
}

/** The person's own files may be links to anywhere, those of a project may not. */
function readFile<Found>(file: string, read: (text: string) => readonly Found[], workspace?: string): readonly Found[] {
  try {
    if (workspace === undefined) return statSync(file).isFile() ? read(readFileSync(file, 'utf8')) : []
    const text = readFoundFileSync(file, { inside: workspace })
    return text ? read(text.toString()) : []
  } catch {
    return []
  }
}

function withTilde(file: string, home: string): string {
  if (file === home) return '~'
  return file.startsWith(home + path.sep) ? `~/${path.relative(home, file)}` : file
}

/** Every field with its length, so that no two lists of fields look alike. */
function discoveredServerKey({
  name,
  unsupported,
  command,
  args = [],
  env = [],
  url,
  headers = [],
  transport,
}: ServerDefinition) {
  const values = transport === 'stdio' ? env : headers.map((header) => ({ ...header, name: header.name.toLowerCase() }))
  const fields = [
    ...(unsupported
      ? [name, 'unsupported', unsupported, url ?? '']
      : [name, transport ?? '', command ?? url ?? '', ...args]),
    ...values.flatMap(({ name, value, sensitive }) => [name, value, sensitive ? '1' : '0']),
  ]
  return fields.map((field) => `${field.length}:${field}`).join('')
}
