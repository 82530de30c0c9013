/*
 * Keeps the user's lasting permission answers in one table, with a single row for each pair of
 * action and resource.
 */
import type { SavedRule } from '../contract/records.ts'
import { newID } from '../ids.ts'
import type { Store } from '../parts.ts'
import type { Database } from './database.ts'

/** What the user answered with "always". */
export function makePermissionRuleStore({ sql }: Database): Store['permissionRules'] {
  return {
    list: () => sql.all`SELECT id, action, resource FROM permission_rule ORDER BY id` as unknown as SavedRule[],
    add({ action, resource }) {
      sql.run`INSERT INTO permission_rule VALUES (${newID('rule')}, ${action}, ${resource}, ${Date.now()})
        ON CONFLICT DO NOTHING`
      // For a pair that was there already, the insert does nothing, so this read returns its old
      // id, not the new one.
      return sql.get`SELECT id, action, resource FROM permission_rule
        WHERE action = ${action} AND resource = ${resource}` as unknown as SavedRule
    },
    remove: (id) => sql.run`DELETE FROM permission_rule WHERE id = ${id}`.changes === 1,
  }
}
