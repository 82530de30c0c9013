/*
 * Defines the tables of the store and the one way shown here to insert or replace a row.
 * `prepareStoreTables` has to run on a database before `upsertRow` or any query uses these tables.
 */
import type { DatabaseSync } from 'node:sqlite'

/** The name that sealed texts are bound to, wherever the file lies. */
export const storeFileName = 'mcp-and-reviews.sqlite'

/**
 * `IF NOT EXISTS` leaves a table that is already there untouched, so a column added here doesn't
 * reach existing databases by itself.
 */
const tables = `
  CREATE TABLE IF NOT EXISTS mcp_servers (
    id TEXT PRIMARY KEY, name TEXT NOT NULL UNIQUE, display_name TEXT NOT NULL, transport TEXT NOT NULL,
    command TEXT, args_json TEXT, url TEXT, headers_json TEXT, env_json TEXT, enabled INTEGER NOT NULL DEFAULT 1,
    catalog_id TEXT, oauth_json TEXT, has_access_token INTEGER NOT NULL DEFAULT 0,
    created_at_ms INTEGER NOT NULL, updated_at_ms INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS mcp_server_secrets (
    server_id TEXT NOT NULL, secret_kind TEXT NOT NULL, secret_key TEXT NOT NULL, enc_mode TEXT NOT NULL,
    ciphertext_b64 TEXT NOT NULL, iv_b64 TEXT, auth_tag_b64 TEXT, updated_at_ms INTEGER NOT NULL,
    PRIMARY KEY (server_id, secret_kind, secret_key)
  );
  CREATE TABLE IF NOT EXISTS mcp_server_repository_exclusions (
    repo_root TEXT NOT NULL, server_id TEXT NOT NULL, excluded_at_ms INTEGER NOT NULL,
    PRIMARY KEY (repo_root, server_id)
  );
  CREATE TABLE IF NOT EXISTS workspace_settings_revisions (
    scope_key TEXT PRIMARY KEY, revision INTEGER NOT NULL DEFAULT 0, updated_at_ms INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS external_sessions (
    id TEXT PRIMARY KEY, harness TEXT NOT NULL, external_session_id TEXT, workspace_path TEXT NOT NULL,
    title TEXT NOT NULL, status TEXT NOT NULL, model TEXT, target_branch TEXT,
    created_at_ms INTEGER NOT NULL, updated_at_ms INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS diff_comments (
    id TEXT PRIMARY KEY, repo_root TEXT NOT NULL, workspace_id TEXT NOT NULL, file_path TEXT NOT NULL,
    line INTEGER NOT NULL, side TEXT NOT NULL, body TEXT NOT NULL, author TEXT NOT NULL, author_name TEXT NOT NULL,
    resolved INTEGER NOT NULL DEFAULT 0, pr_number INTEGER, created_at_ms INTEGER NOT NULL
  )`

export function prepareStoreTables(database: DatabaseSync): void {
  // What is deleted here was often a secret.
  database.exec('PRAGMA secure_delete = ON')
  database.exec(tables)
}

/**
 * Booleans and undefined aren't allowed: callers pass 0 or 1, and null for nothing.
 */
type Value = string | number | null

/** Writes a row, or replaces all of the one with the same key but for the columns in `kept`. */
export function upsertRow(
  database: DatabaseSync,
  table: string,
  keys: readonly string[],
  row: Readonly<Record<string, Value>>,
  kept: readonly string[] = [],
): void {
  // `Object.keys` and `Object.values` share one order, which matches each `?` to its column. Table
  // and column names go into the SQL as text, since they can't be bound, and so must come from
  // code and not from input.
  const columns = Object.keys(row)
  // With keys `id`, kept `created_at_ms` and a row of `id`, `name` and `created_at_ms`, just
  // `name` is updated on a conflict; a new row gets all three. At least one column must remain, or
  // the `SET` would be empty and the statement invalid.
  const changed = columns.filter((column) => !keys.includes(column) && !kept.includes(column))
  // `excluded` is the row that was to be inserted. `keys` must match a primary key or unique
  // constraint of the table. A clash on another one, such as `name` in `mcp_servers`, still
  // throws.
  database
    .prepare(
      `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})
       ON CONFLICT (${keys.join(', ')}) DO UPDATE SET ${changed.map((column) => `${column} = excluded.${column}`).join(', ')}`,
    )
    .run(...Object.values(row))
}
