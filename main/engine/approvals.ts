import { Effect } from 'effect'
import { define, type EnginePlugin, type PermissionEvaluateEvent, type PermissionRule } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { isReadOnlyCommand } from '../exec/sandbox/read-only-command.ts'
import { isInside } from '../harness/permission/real-paths.ts'
import type { EngineHostContext } from './context.ts'
import { sessionFolder } from './sessions.ts'
import { workingFolder } from './working-folder.ts'

/** A patch asks as the edit that it is. Tools of MCP servers ask by themselves. */
const askedActions: readonly PermissionRule[] = ['shell', 'edit', 'write', 'webfetch'].map((action) => ({
  action,
  resource: '*',
  effect: 'ask',
}))

/** What the person is asked about, as long as they want to be asked. */
export const approvalRules = ({ options }: EngineHostContext): readonly PermissionRule[] =>
  options.asksBeforeActions?.() ? askedActions : []

/** Nobody is asked about commands that only look at the session's folder. */
export const approvalPlugin = (ctx: EngineHostContext): EnginePlugin =>
  define({
    id: 'vantrel.approvals',
    effect: ({ permission }) =>
      Effect.sync(() =>
        permission.hook('evaluate', (event) => {
          if (event.action === 'shell' && event.effect === 'ask' && onlyLooks(ctx, event)) event.effect = 'allow'
        }),
      ),
  })

function onlyLooks(ctx: EngineHostContext, { metadata, resources, sessionID }: PermissionEvaluateEvent): boolean {
  const folder = workingFolder(sessionFolder(ctx, sessionID))
  const cwd = workingFolder(textOf(metadata.cwd) ?? folder)
  return isInside(folder, cwd) && resources.every((command) => isReadOnlyCommand(command, cwd))
}
