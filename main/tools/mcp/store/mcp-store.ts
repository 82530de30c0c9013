/*
 * Keeps the connected tool servers, their secrets, their tokens and the projects they are switched
 * off for, and opens the tables for comments and external sessions on the same connection. Server
 * changes run through upsertServer, which works out the row, drops secrets if the server now leads
 * elsewhere, stores the new ones and raises a revision in one transaction. Reads open the sealed
 * columns and build the record together with the secrets. Tokens live in two places, a settings
 * slot and the sealed table, so they must be set and cleared together.
 */
import { hash, randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { isDeepStrictEqual } from 'node:util'
import { openOrReplaceDamaged } from '#platform/engine/store/damaged-database.ts'
import type { McpOAuthSettings, McpServerRecord, McpTransport } from '#shared/contracts/mcp-connector.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { workingFolder } from '../../../base/files/resolve-directory.ts'
import type { SecretCipher } from '../../../base/settings/desktop-store.ts'
import type { SecretSlot } from '../../../base/settings/secret-slot.ts'
import { inTransaction, openPrivateDatabase } from '../../../memory/private-database.ts'
import { sealedColumns } from '../../../memory/sealed-columns.ts'
import { isOwnNamespace } from '../../namespace-notes.ts'
import { isFormerLinearServer, linearUrl, recommendedMcpCatalog } from './catalog.ts'
import { DiffCommentTable } from './diff-comment-table.ts'
import { splitSafeRefsAndSecrets } from './environment-reference.ts'
import { ExternalSessionTable } from './external-session-table.ts'
import { type ServerRow, serverRecord } from './server-rows.ts'
import { ServerSecrets } from './server-secrets.ts'
import { prepareStoreTables, storeFileName, upsertRow } from './store-tables.ts'

export interface McpStoreOptions {
  /** ":memory:" keeps nothing. */
  readonly file: string
  /**
   * Needed for the secrets of servers. When encryption isn't available, storing a secret throws,
   * while servers without one can still be added.
   */
  readonly cipher: SecretCipher
  /** Seals what is no secret of a server, but nobody else's business either. */
  readonly localKey?: Uint8Array
  /** Of the program's settings. */
  readonly secret: (name: string) => SecretSlot
}

/** What is left out stays as it is. */
export interface ServerChange {
  readonly id?: string
  readonly name: string
  readonly displayName?: string
  readonly transport: McpTransport
  readonly command?: string
  readonly args?: readonly string[]
  readonly url?: string
  /** Values that are no references to the environment are sealed. */
  readonly headers?: Readonly<Record<string, string>>
  readonly env?: Readonly<Record<string, string>>
  readonly enabled?: boolean
  readonly catalogId?: string
  /**
   * Replaces the former settings as a whole and isn't merged with them.
   */
  readonly oauth?: McpOAuthSettings
}

export interface ChangedServer {
  readonly server: McpServerRecord
  readonly revision: number
}

/** The tool servers that the person has connected, with their secrets, and comments on changed files. */
export class DesktopMcpStore {
  readonly secrets: ServerSecrets
  readonly comments: DiffCommentTable
  readonly externalSessions: ExternalSessionTable
  readonly #database: DatabaseSync
  readonly #secret: McpStoreOptions['secret']
  readonly #sealed

  constructor({ file, cipher, localKey: key, secret }: McpStoreOptions) {
    this.#database = openOrReplaceDamaged(file, (place) => openPrivateDatabase(place, prepareStoreTables))
    this.#secret = secret
    this.#sealed = sealedColumns({ key, file: storeFileName, table: 'mcp_servers', columns: ['args_json', 'url'] })
    this.secrets = new ServerSecrets(this.#database, file, cipher)
    this.comments = new DiffCommentTable(this.#database, key)
    this.externalSessions = new ExternalSessionTable(this.#database, key)
    // Runs on in the background, as a constructor can't wait. A failure is logged and the store
    // stays usable.
    this.secrets.migrateLegacy().catch((error) => logNonFatalError('desktopMcpStore', error, 'migrate-secrets'))
    try {
      // The list is complete before the loop starts, so servers can be written while it runs. An
      // error ends the loop but doesn't keep the store from opening.
      for (const server of this.listServers()) {
        this.renewAddress(server)
        // Saving a server unchanged is enough to rename it, because upsertServer normalizes the
        // name. The id and the address stay the same, so no secret is lost.
        if (isOwnNamespace(server.name)) this.upsertServer(server)
      }
    } catch (error) {
      logNonFatalError('desktopMcpStore', error, 'renew-addresses')
    }
  }

  close(): void {
    this.#database.close()
  }

  /** Counts the changes in a repository; without one, all of them. */
  getRevision(scope = 'global'): number {
    const row = this.#database
      .prepare('SELECT revision FROM workspace_settings_revisions WHERE scope_key = ?')
      .get(scope)
    // A scope that never changed has no row and counts as 0.
    return Number(row?.revision ?? 0)
  }

  /** The one that was added first comes first. */
  listServers(): readonly McpServerRecord[] {
    return this.#database
      .prepare('SELECT * FROM mcp_servers ORDER BY created_at_ms, rowid')
      .all()
      .map((row) => serverRecord(this.#open(row), this.secrets))
  }

  getServer(id: string): McpServerRecord | null {
    return this.#find('id', id.trim())
  }

  getServerByName(name: string): McpServerRecord | null {
    return this.#find('name', normalizeServerName(name))
  }

  /** Without an id the server of this name is meant. Fails, and changes nothing, when a secret can't be kept safely. */
  upsertServer(change: ServerChange): ChangedServer {
    const name = normalizeServerName(change.name)
    if (!name) throw new Error('MCP server name is required.')
    const named = this.getServerByName(name)
    // An id that isn't known yet is no error: the server is then created under it.
    const former = change.id?.trim() ? this.getServer(change.id) : named
    // Stops a rename, or a new id, from taking a name that another server holds.
    if (named && named.id !== former?.id) throw new Error(`There is already a server named "${name}".`)
    const id = former?.id ?? (change.id?.trim() || `mcp_${randomUUID().slice(0, 12)}`)

    // Trimmed before the comparison, so that stray spaces don't make the same program look like
    // another and cost it its secrets.
    const next = { ...change, command: change.command?.trim(), url: change.url?.trim() }
    const isAnother = former !== null && leadsElsewhere(former, next)
    // Everything that it was told or may look up.
    const trusted = isAnother ? undefined : former
    // Left out, the stored references stay; given, they are replaced as a whole, and an empty
    // object clears them. Sealed values are written one by one below.
    const headers = change.headers && splitSafeRefsAndSecrets(change.headers)
    const env = change.env && splitSafeRefsAndSecrets(change.env)
    const now = Date.now()
    return inTransaction(this.#database, () => {
      // Must come before the new secrets are stored, or it would delete those as well.
      if (isAnother) this.#forgetSecrets(id)
      // Command, arguments and address fall back to the former server, but references, sign-in
      // settings and the token flag only to a trusted one. After a move to another host they end
      // up null and 0.
      const row: ServerRow = {
        id,
        name,
        transport: change.transport,
        display_name: (change.displayName ?? former?.displayName ?? name).trim(),
        command: next.command ?? former?.command ?? null,
        args_json: jsonOf(change.args ?? former?.args),
        url: next.url ?? former?.url ?? null,
        headers_json: jsonOf(headers ? headers.references : trusted?.headers),
        env_json: jsonOf(env ? env.references : trusted?.env),
        enabled: (change.enabled ?? former?.enabled ?? true) ? 1 : 0,
        catalog_id: change.catalogId ?? former?.catalogId ?? null,
        oauth_json: jsonOf(change.oauth ?? trusted?.oauth),
        has_access_token: trusted?.hasAccessToken ? 1 : 0,
        created_at_ms: former?.createdAtMs ?? now,
        updated_at_ms: now,
      }
      upsertRow(this.#database, 'mcp_servers', ['id'], { ...this.#sealed.seal(id, row) })
      // Follows the row, because a bearer header sets has_access_token on it. Done earlier, the
      // flag would be overwritten, or find no row to change.
      for (const [header, value] of headers?.secrets ?? []) this.keepHeader(id, header, value)
      for (const [variable, value] of env?.secrets ?? []) this.secrets.set(id, 'env', variable, value)
      // Read again instead of built from the row, since the token flag and the secrets were stored
      // after it.
      return { revision: this.#bumpRevision(), server: this.getServer(id)! }
    })
  }

  /** Adds a well-known server, or gives the one that is there. */
  addFromCatalog(catalogId: string): ChangedServer {
    const entry = recommendedMcpCatalog.find((each) => each.catalogId === catalogId.trim())
    if (!entry) throw new Error(`Unknown recommended MCP server catalog entry: ${catalogId}`)
    const known = this.getServerByName(entry.name)
    if (known) return { server: this.renewAddress(known), revision: this.getRevision() }
    // The description isn't stored, and the sign-in flag turns into settings: notion gets an empty
    // object, linear its scopes read and write.
    const { description: _, supportsOAuth, oauthScopes: scopes, ...server } = entry
    return this.upsertServer({ ...server, ...(supportsOAuth && { oauth: scopes ? { scopes } : {} }) })
  }

  /** Leads a server that has moved to its new address. */
  renewAddress(server: McpServerRecord): McpServerRecord {
    if (!isFormerLinearServer(server)) return server
    const { id, name, catalogId = 'linear' } = server
    // The old and the new address share one origin, so the person stays signed in.
    return this.upsertServer({ id, name, catalogId, transport: 'http', url: linearUrl }).server
  }

  /** Tells whether there was such a server. */
  removeServer(id: string): { readonly ok: boolean; readonly revision: number } {
    const serverId = id.trim()
    return inTransaction(this.#database, () => {
      this.#forgetSecrets(serverId)
      this.#database.prepare('DELETE FROM mcp_server_repository_exclusions WHERE server_id = ?').run(serverId)
      const { changes } = this.#database.prepare('DELETE FROM mcp_servers WHERE id = ?').run(serverId)
      // The revision rises even if there was no such server.
      return { ok: changes > 0, revision: this.#bumpRevision() }
    })
  }

  /** What a server wants to see with each request. */
  getAccessTokenForServer(id: string): string | null {
    // The settings slot comes first; a blank or missing value there falls back to the copy in the
    // database.
    return this.#tokenSlot(id).load()?.trim() || this.secrets.get(id, 'token', 'access_token')
  }

  /** The one way by which tokens come here, whether a sign-in brought them or a person typed them. */
  keepServerToken(id: string, accessToken: string, refreshToken?: string): void {
    // The sealed copy comes first because it can throw, and then neither the slot nor the flag has
    // changed.
    this.secrets.set(id, 'token', 'access_token', accessToken)
    if (refreshToken) this.secrets.set(id, 'token', 'refresh_token', refreshToken)
    else this.secrets.remove(id, 'token', 'refresh_token') // it would bring back what this token replaces
    this.#tokenSlot(id).save(accessToken)
    this.#database.prepare('UPDATE mcp_servers SET has_access_token = 1 WHERE id = ?').run(id)
  }

  /** A bearer token typed as a header is the server's token. */
  keepHeader(id: string, header: string, value: string): void {
    // "bearer first-token" gives "first-token", in whatever case the scheme is written. Another
    // scheme, such as Basic, doesn't match and is sealed like any other header.
    const token = header.toLowerCase() === 'authorization' && /^Bearer\s+(.*\S)\s*$/i.exec(value)?.[1]
    if (token) this.keepServerToken(id, token)
    else this.secrets.set(id, 'header', header, value)
  }

  /**
   * Only exclusions are stored, so a server without a row here is on, and a new server is on in
   * every project.
   */
  setServerEnabledForRepo({ repoRoot, serverId, enabled }: RepoSwitch) {
    const root = workingFolder(repoRoot)
    if (!root) throw new Error('repoRoot is required')
    const key = { repo_root: root, server_id: serverId.trim() }
    const table = 'mcp_server_repository_exclusions'
    return inTransaction(this.#database, () => {
      if (enabled)
        this.#database.prepare(`DELETE FROM ${table} WHERE repo_root = :repo_root AND server_id = :server_id`).run(key)
      else upsertRow(this.#database, table, ['repo_root', 'server_id'], { ...key, excluded_at_ms: Date.now() })
      // Both counters rise, so that watchers of this repository and of the whole store notice; the
      // caller gets the repository's.
      const revision = this.#bumpRevision(root)
      this.#bumpRevision()
      return { excludedServerIds: [...this.getExcludedServerIdsForRepo(root)], revision }
    })
  }

  getExcludedServerIdsForRepo(repoRoot: string): ReadonlySet<string> {
    const root = workingFolder(repoRoot)
    const rows = this.#database
      .prepare(
        'SELECT server_id FROM mcp_server_repository_exclusions WHERE repo_root = ? ORDER BY excluded_at_ms, rowid',
      )
      .all(root)
    return new Set(rows.map(({ server_id }) => String(server_id)))
  }

  #find(column: 'id' | 'name', value: string): McpServerRecord | null {
    // The column name goes into the SQL text and so is limited to two literals, while the value is
    // bound. An empty value skips the query and finds nothing.
    const row = value && this.#database.prepare(`SELECT * FROM mcp_servers WHERE ${column} = ?`).get(value)
    return row ? serverRecord(this.#open(row), this.secrets) : null
  }

  #open(stored: object): ServerRow {
    const server = stored as ServerRow
    const { row, isOpen } = this.#sealed.open(server.id, server)
    // A row from before there was a key is sealed as soon as it is read.
    if (isOpen) upsertRow(this.#database, 'mcp_servers', ['id'], { ...this.#sealed.seal(row.id, row) })
    return row
  }

  /**
   * Clears both places that hold a token; one left behind would still be found by
   * getAccessTokenForServer.
   */
  #forgetSecrets(id: string): void {
    this.secrets.removeAll(id)
    this.#tokenSlot(id).clear()
  }

  /**
   * Reads #secret only when called, so it may be initialized before the constructor has set it.
   */
  readonly #tokenSlot = (id: string) => this.#secret(`mcp.oauth.${id.trim()}`)

  /**
   * Reads and then writes, so callers run it inside their transaction, where the count and the
   * change succeed or fail together.
   */
  #bumpRevision(scope = 'global'): number {
    const revision = this.getRevision(scope) + 1
    const row = { scope_key: scope, revision, updated_at_ms: Date.now() }
    upsertRow(this.#database, 'workspace_settings_revisions', ['scope_key'], row)
    return revision
  }
}

interface RepoSwitch {
  readonly repoRoot: string
  readonly serverId: string
  readonly enabled: boolean
}

/** Becomes the namespace of the server's tools, and is never one of our own. */
export function normalizeServerName(name: string): string {
  const given = name.trim()
  // In another script all would be dashes, and one server would take the place of the other.
  if (given && !/[a-z\d]/i.test(given)) return `server-${hash('sha256', given).slice(0, 6)}`
  // Letters, digits, underscores and dashes stay: "My Server!" becomes "my-server-". Names that
  // differ only in replaced characters mean the same server.
  const namespace = given.replace(/[^\w-]/g, '-').toLowerCase()
  return isOwnNamespace(namespace) ? `${namespace}-server` : namespace
}

/** Secrets were given to one program or host, and must not reach another one that takes its name. */
function leadsElsewhere(former: McpServerRecord, { transport, command, args, url }: ServerChange): boolean {
  // A local program is known by its command and arguments. Leaving one out means no change, and an
  // empty list equals none.
  if (transport === 'stdio') {
    if (command !== undefined && command !== former.command) return true
    return args !== undefined && !isDeepStrictEqual(args, former.args ?? [])
  }
  return url !== undefined && URL.parse(url)?.origin !== URL.parse(former.url ?? '')?.origin
}

/**
 * An empty object is kept as "{}", so a server with sign-in but no scopes differs from one without
 * sign-in, which gets null.
 */
const jsonOf = (value: object | undefined) => (value ? JSON.stringify(value) : null)
