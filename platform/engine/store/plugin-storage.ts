/*
 * Keeps plugins' values as JSON text, one for each pair of plugin id and key.
 */
import type { Json } from '../contract/common.ts'
import type { Store } from '../parts.ts'
import type { Database } from './database.ts'

export function makePluginStorage({ sql }: Database): Store['pluginStorage'] {
  return {
    get(pluginID, key) {
      const row = sql.get`SELECT value FROM plugin_storage WHERE plugin_id = ${pluginID} AND key = ${key}`
      // Without a row the result is undefined, while a stored null comes back as null.
      return row && (JSON.parse(String(row.value)) as Json)
    },
    set: (pluginID, key, value) =>
      void sql.run`INSERT OR REPLACE INTO plugin_storage VALUES (${pluginID}, ${key}, ${JSON.stringify(value)})`,
  }
}
